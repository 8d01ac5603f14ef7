#pragma once

#include <string>
#include <string_view>

#include "base/dates.h"
#include "base/result.h"

// Dates and timestamps as text columns hold them. A column's number only travels into the error.
namespace db::helpers {

base::Result<base::dates::Date> parse_date(int column, std::string_view text);
base::Result<base::dates::DateTime> parse_datetime(int column, std::string_view text);
std::string fmt_date(base::dates::Date value);
std::string fmt_datetime(base::dates::DateTime value);

}  // namespace db::helpers
