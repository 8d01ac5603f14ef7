#include "db/rows.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"

namespace db {

std::optional<Moment> read_moment(std::string_view text) {
  text = base::text::trim(text);
  const std::size_t end = std::min(text.find_first_of(" T"), text.size());
  const auto iso = base::dates::parse_date(text.substr(0, end));
  const auto day = iso ? iso : base::dates::parse_shown(text.substr(0, end));
  if (!day) return std::nullopt;
  const std::string_view behind = base::text::trim(text.substr(std::min(end + 1, text.size())));
  std::string time(behind.substr(0, behind.find_first_of(" +-Zz")));
  if (time.find(':') == std::string::npos) time = base::text::replace_all(std::move(time), ".", ":");
  if (time.find(':') == 1) time.insert(0, "0");
  if (time.size() == 5) time += ":00";
  for (const std::string& time_of_day : {time, std::string("12:00:00")})
    if (const auto moment = base::dates::parse_instant(fmt::format("{}T{}Z", base::dates::format(*day), time_of_day)))
      return Moment(moment->time_since_epoch());
  return std::nullopt;
}

}  // namespace db
