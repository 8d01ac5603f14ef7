#pragma once

#include <string>
#include <vector>

#include "base/dates.h"

namespace base::zip {

struct Entry {
  std::string name;
  std::string bytes;
};

// An archive without compression, for what stays far below four gigabytes.
std::string build_stored_zip(const std::vector<Entry>& entries, dates::DateTime made);

}  // namespace base::zip
