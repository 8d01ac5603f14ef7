#pragma once

#include <cstdlib>
#include <optional>
#include <string>

#include "base/text.h"

// The variables that the program was started with.
namespace base::environment {

// One that is not set and one that is empty both give `otherwise`.
inline std::string value(const char* name, const std::string& otherwise = "") {
  const char* found = std::getenv(name);
  return found && *found ? found : otherwise;
}

// For what is shown or stored: a value that is no UTF-8 counts as absent.
inline std::optional<std::string> readable(const char* name) {
  const char* found = std::getenv(name);
  if (!found || text::valid(found) != found) return std::nullopt;
  return found;
}

}  // namespace base::environment
