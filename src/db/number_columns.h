#pragma once

#include <string>

#include <fmt/format.h>

namespace db {

// In a SELECT, the column's text without any blanks: IK and insurance numbers are often typed in groups.
inline std::string without_blanks(const std::string& column) {
  std::string text = column;
  for (const int blank : {9, 10, 13, 32, 160, 8239}) text = fmt::format("replace({}, char({}), '')", text, blank);
  return text;
}

}  // namespace db
