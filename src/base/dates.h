#pragma once

#include <chrono>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include <date/date.h>

// Calendar dates and wall-clock times, which are stored without a time zone.
namespace base::dates {

using Date = date::year_month_day;
using DateTime = date::local_seconds;

// A moment in UTC, for the few times that are kept with their zone.
using Instant = date::sys_time<std::chrono::nanoseconds>;

// Time of day, as minutes since midnight.
struct Time {
  std::chrono::minutes since_midnight{};
  auto operator<=>(const Time&) const = default;
};

// "2024-03-07", "2024-03-07 09:05:00" and "09:05", whole and exact. The separator of date and time is the caller's.
std::optional<Date> parse_date(std::string_view text);
std::optional<DateTime> parse_datetime(std::string_view text, char separator = ' ');
std::optional<Time> parse_time(std::string_view text);

std::string format(Date value);
std::string format(DateTime value, char separator = ' ');
std::string format(Time value);

// "07.03.2024", as the interface shows dates.
std::string shown(Date value);
// The same as people type it: the day and the month may have one digit, the year has four.
std::optional<Date> parse_shown(std::string_view text);
// "07.03.2024 09:05" for the screen, and "20240307_090500" for a file's name.
std::string shown(DateTime value);
std::string stamp(DateTime value);

// "2024-03-07T09:05:00Z", with three, six or nine digits of fraction where there is one. `zone` is what follows them.
std::string format(Instant value, std::string_view zone = "Z");
// The same with any fraction, and "Z" or an offset such as "+01:00".
std::optional<Instant> parse_instant(std::string_view text);

// Servers count seconds since 1970. A count outside the years 0 to 9999 is no time.
std::optional<date::sys_seconds> from_unix(std::time_t seconds);
std::time_t unix_now();

Instant now_utc();
// What the clock on the wall showed at that moment.
DateTime local(std::time_t clock);
DateTime now();
Date today();
int this_year();

// The day on which a moment lies: on the wall's calendar for a `DateTime`, in UTC for an `Instant`.
template <class Clock, class Duration>
Date day_of(std::chrono::time_point<Clock, Duration> moment) {
  return Date(date::floor<date::days>(moment));
}
// Both count backwards with negative numbers.
inline Date days_after(Date day, int days) { return date::sys_days(day) + date::days(days); }
inline int days_between(Date from, Date to) { return (date::sys_days(to) - date::sys_days(from)).count(); }

}  // namespace base::dates
