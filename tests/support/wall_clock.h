#pragma once

#include <cstdlib>

#include <fmt/format.h>

#include "base/dates.h"

namespace support {

// The wall's clock shows this hour of the same day for as long as it lives. What a visit or a dose means depends on the
// time of day, and tests run at night, too.
class WallClock {
 public:
  explicit WallClock(std::chrono::hours hour) { turn_to(hour); }
  WallClock(const WallClock&) = delete;
  WallClock& operator=(const WallClock&) = delete;
  ~WallClock() {
    unsetenv("TZ");
    tzset();
  }

  static void turn_to(std::chrono::hours hour) {
    const auto now = base::dates::now_utc();
    const auto behind = date::floor<std::chrono::hours>(now - date::floor<date::days>(now)) - hour;
    setenv("TZ", fmt::format("Test{:+}", behind.count()).c_str(), 1);
    tzset();
  }
};

}  // namespace support
