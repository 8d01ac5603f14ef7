#include "base/json.h"

#include <algorithm>
#include <set>

namespace base::json {

Result<Json> parse(std::string_view text) {
  // The keys that each open object has named so far.
  std::vector<std::set<std::string>> open;
  std::optional<std::string> repeated;
  const auto watch = [&](int, Json::parse_event_t event, Json& parsed) {
    if (event == Json::parse_event_t::object_start) open.emplace_back();
    if (event == Json::parse_event_t::object_end) open.pop_back();
    if (event == Json::parse_event_t::key && !open.back().insert(parsed.get<std::string>()).second && !repeated)
      repeated = parsed.get<std::string>();
    return true;
  };
  try {
    Json value = Json::parse(text, watch);
    if (repeated) return fail(fmt::format("duplicate field `{}`", *repeated));
    return value;
  } catch (const Json::exception& error) {
    return fail(error.what());
  }
}

std::string pretty(const Json& value) { return value.dump(2, ' ', false, Json::error_handler_t::replace); }
std::string compact(const Json& value) { return value.dump(-1, ' ', false, Json::error_handler_t::replace); }

namespace detail {

std::string written_time(dates::Time value) { return dates::format(value) + ":00"; }

std::optional<dates::Time> read_time(std::string_view text) {
  // Seconds may follow; the program keeps hours and minutes.
  if (text.size() == 8 && !dates::parse_datetime("2000-01-01 " + std::string(text))) return std::nullopt;
  return dates::parse_time(text.size() == 8 ? text.substr(0, 5) : text);
}

std::optional<dates::DateTime> read_datetime(std::string_view text) {
  // A fraction of a second may follow; the program keeps whole seconds.
  if (text.size() > 20 && text[19] == '.' && text.find_first_not_of("0123456789", 20) == std::string_view::npos)
    text = text.substr(0, 19);
  return dates::parse_datetime(text, 'T');
}

}  // namespace detail
}  // namespace base::json
