#include "base/stamp.h"

#include <algorithm>
#include <mutex>

#include <fmt/format.h>

#include "base/dates.h"
#include "base/digits.h"

namespace base::stamp {

using std::chrono::floor;
using std::chrono::milliseconds;
using std::chrono::seconds;

std::string now(const char* zone) { return dates::format(dates::Instant(floor<seconds>(dates::now_utc())), zone); }

std::string unique() {
  static std::mutex guard;
  static milliseconds last{};
  const std::lock_guard lock(guard);
  last = std::max(floor<milliseconds>(dates::now_utc().time_since_epoch()), last + milliseconds(1));
  return fmt::format("{}{:03}", digits::of(dates::format(dates::DateTime(floor<seconds>(last)))), last.count() % 1000);
}

}  // namespace base::stamp
