#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace pipe_cleaner {

enum class Status { pass, fail, skip };

// What the phases found, one line a check. It belongs to one thread.
struct Report {
  // Notes the line, and prints it at once.
  void line(Status status, std::string_view name, std::string_view detail);
  // The same for a check that holds or does not, with a detail for each outcome.
  void check(std::string_view name, bool holds, std::string_view passed, std::string_view failed);

  // All lines, the counts and the verdict.
  std::string text() const;

  std::vector<std::string> lines;
  std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();
  std::uint32_t pass = 0, fail = 0, skip = 0;
};

// Prints at once. That nobody reads it any more is no reason to leave a child or a folder behind.
void say(std::string_view text);

// An array with the detail, name and status of each check in a report's text.
base::json::Json parse_phase_lines(std::string_view text);

// The text as it is and as JSON. What cannot be written is said on standard error.
void write_report_files(const std::string& text, const std::filesystem::path& folder);

}  // namespace pipe_cleaner
