#pragma once

#include <string>
#include <string_view>

#include "base/dates.h"
#include "base/result.h"

// Dates and timestamps as text columns hold them. A column's number only travels into the error.
namespace db::helpers {

base::Result<base::dates::Date> parse_date(int column, std::string_view text);
base::Result<base::dates::DateTime> parse_datetime(int column, std::string_view text);

}  // namespace db::helpers
