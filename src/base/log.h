#pragma once

#include <functional>
#include <string>

// Records for developers. Nobody sees them unless a receiver is set; what a user must know goes elsewhere.
namespace base::log {

enum class Level { information, warning };

void record(Level level, const std::string& text);
inline void information(const std::string& text) { record(Level::information, text); }
inline void warning(const std::string& text) { record(Level::warning, text); }

// Replaces the receiver; an empty one silences the log again.
void send_to(std::function<void(Level, const std::string&)> receiver);

}  // namespace base::log
