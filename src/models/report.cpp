#include "models/report.h"

#include <fmt/format.h>

#include "base/text.h"

namespace models::report {

std::string ReportData::csv_string() const {
  std::string text = fmt::format("{}\n{}\n{}\n\n{}\n", title, subtitle, info, base::text::join(headers, ";"));
  for (const auto& row : rows) {
    for (const char* separator = ""; const std::string& cell : row) {
      text += fmt::format("{}\"{}\"", separator, base::text::replace_all(cell, "\"", "\"\""));
      separator = ";";
    }
    text += '\n';
  }
  text += '\n';
  for (const std::string& line : summary) text += line + '\n';
  return text;
}

}  // namespace models::report
