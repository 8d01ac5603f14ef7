#include "db/helpers.h"

#include <fmt/format.h>
#include <sqlite3.h>

namespace db::helpers {
namespace {

template <class Value>
base::Result<Value> converted(int column, std::string_view text, std::optional<Value> value, const char* form) {
  if (value) return *value;
  return base::fail(fmt::format("Spalte {} (Text): \"{}\" hat nicht die Form {}", column, text, form), SQLITE_MISMATCH);
}

}  // namespace

base::Result<base::dates::Date> parse_date(int column, std::string_view text) {
  return converted(column, text, base::dates::parse_date(text), "JJJJ-MM-TT");
}

base::Result<base::dates::DateTime> parse_datetime(int column, std::string_view text) {
  return converted(column, text, base::dates::parse_datetime(text), "JJJJ-MM-TT hh:mm:ss");
}

}  // namespace db::helpers
