#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "base/dates.h"
#include "base/result.h"

// Weeks and months as the office sees them: they begin on Monday, and weeks are numbered after ISO 8601.
namespace business::calendar {

inline constexpr std::array weekdays = {"Montag",  "Dienstag", "Mittwoch", "Donnerstag",
                                        "Freitag", "Samstag",  "Sonntag"};

int weekday_index(base::dates::Date day);  // Monday is 0
std::string short_weekday(int index);      // "Mo"
unsigned week_number(base::dates::Date day);

// In English under every locale: "March 2025" and "Monday, 03.03.2025".
std::string month_title(date::year_month month);
std::string day_title(base::dates::Date day);

struct Day {
  base::dates::Date date;
  int week = 0;                  // of the month; the first day stands in week 0
  std::int64_t deployments = 0;  // of every status
  std::int64_t confirmations = 0;
};

base::Result<std::vector<Day>> load_month(date::year_month month);

}  // namespace business::calendar
