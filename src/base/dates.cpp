#include "base/dates.h"

#include <ctime>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"

namespace base::dates {
namespace {

// The number that stands at a place of a text whose length is known; every character must be a digit.
std::optional<int> digits(std::string_view text, std::size_t at, std::size_t count) {
  const std::string_view part = text.substr(at, count);
  if (part.find_first_not_of("0123456789") != std::string_view::npos) return std::nullopt;
  return numbers::parse<int>(part);
}

std::optional<Date> calendar_day(std::optional<int> year, std::optional<int> month, std::optional<int> day) {
  if (!year || !month || !day) return std::nullopt;
  const Date value = date::year(*year) / *month / *day;
  if (!value.ok()) return std::nullopt;
  return value;
}

}  // namespace

std::optional<Date> parse_date(std::string_view text) {
  if (text.size() != 10 || text[4] != '-' || text[7] != '-') return std::nullopt;
  return calendar_day(digits(text, 0, 4), digits(text, 5, 2), digits(text, 8, 2));
}

std::optional<Time> parse_time(std::string_view text) {
  if (text.size() != 5 || text[2] != ':') return std::nullopt;
  const auto hour = digits(text, 0, 2), minute = digits(text, 3, 2);
  if (!hour || !minute || *hour > 23 || *minute > 59) return std::nullopt;
  return Time{std::chrono::hours(*hour) + std::chrono::minutes(*minute)};
}

std::optional<DateTime> parse_datetime(std::string_view text, char separator) {
  if (text.size() != 19 || text[10] != separator || text[16] != ':') return std::nullopt;
  const auto day = parse_date(text.substr(0, 10));
  const auto time = parse_time(text.substr(11, 5));
  const auto second = digits(text, 17, 2);
  if (!day || !time || !second || *second > 59) return std::nullopt;
  return date::local_days(*day) + time->since_midnight + std::chrono::seconds(*second);
}

std::string format(Date value) {
  return fmt::format("{:04}-{:02}-{:02}", static_cast<int>(value.year()), static_cast<unsigned>(value.month()),
                     static_cast<unsigned>(value.day()));
}

std::string format(Time value) {
  const auto minutes = value.since_midnight.count();
  return fmt::format("{:02}:{:02}", minutes / 60, minutes % 60);
}

std::string format(DateTime value, char separator) {
  const auto day = date::floor<date::days>(value);
  const date::hh_mm_ss time(value - day);
  return fmt::format("{}{}{:02}:{:02}:{:02}", format(Date(day)), separator, time.hours().count(),
                     time.minutes().count(), time.seconds().count());
}

std::string shown(Date value) {
  return fmt::format("{:02}.{:02}.{:04}", static_cast<unsigned>(value.day()), static_cast<unsigned>(value.month()),
                     static_cast<int>(value.year()));
}

std::string shown(DateTime value) { return shown(day_of(value)) + format(value).substr(10, 6); }

std::string stamp(DateTime value) {
  std::string written = format(value, '_');
  std::erase_if(written, [](char sign) { return sign == '-' || sign == ':'; });
  return written;
}

std::optional<Date> parse_shown(std::string_view text) {
  const auto parts = text::split(text::trim(text), '.');
  if (parts.size() != 3 || parts[0].size() > 2 || parts[1].size() > 2 || parts[2].size() != 4) return std::nullopt;
  return calendar_day(digits(parts[2], 0, 4), digits(parts[1], 0, 2), digits(parts[0], 0, 2));
}

std::string format(Instant value, std::string_view zone) {
  const auto whole = date::floor<std::chrono::seconds>(value);
  std::string fraction = fmt::format(".{:09}", (value - whole).count());
  while (fraction.ends_with("000")) fraction.resize(fraction.size() - 3);
  return fmt::format("{}{}{}", format(DateTime(whole.time_since_epoch()), 'T'), fraction == "." ? "" : fraction, zone);
}

std::optional<Instant> parse_instant(std::string_view text) {
  if (text.size() < 20) return std::nullopt;
  const auto whole = parse_datetime(text.substr(0, 19), text[10] == ' ' ? ' ' : 'T');
  // Nanoseconds reach 292 years to either side of 1970.
  if (!whole || std::chrono::abs(whole->time_since_epoch()) > date::years(290)) return std::nullopt;
  Instant moment(whole->time_since_epoch());
  text.remove_prefix(19);
  if (text.starts_with('.')) {
    const std::size_t end = text.find_first_not_of("0123456789", 1);
    if (end == 1 || end == std::string_view::npos) return std::nullopt;
    moment += std::chrono::nanoseconds(*digits(fmt::format("{:0<9}", text.substr(1, end - 1)), 0, 9));
    text.remove_prefix(end);
  }
  if (text == "Z" || text == "z") return moment;
  const auto offset = parse_time(text.substr(1));
  if (!offset || (text[0] != '+' && text[0] != '-')) return std::nullopt;
  return text[0] == '+' ? moment - offset->since_midnight : moment + offset->since_midnight;
}

std::optional<date::sys_seconds> from_unix(std::time_t seconds) {
  const date::sys_seconds moment{std::chrono::seconds(seconds)};
  if (moment < date::sys_days(date::year(0) / 1 / 1) || moment >= date::sys_days(date::year(10000) / 1 / 1))
    return std::nullopt;
  return moment;
}

std::time_t unix_now() { return std::time(nullptr); }

Instant now_utc() { return std::chrono::system_clock::now(); }

DateTime local(std::time_t clock) {
  std::tm local{};
  localtime_r(&clock, &local);
  const Date day = date::year(local.tm_year + 1900) / (local.tm_mon + 1) / local.tm_mday;
  return date::local_days(day) + std::chrono::hours(local.tm_hour) + std::chrono::minutes(local.tm_min) +
         std::chrono::seconds(local.tm_sec);
}

DateTime now() { return local(std::time(nullptr)); }

Date today() { return day_of(now()); }

int this_year() { return static_cast<int>(today().year()); }

}  // namespace base::dates
