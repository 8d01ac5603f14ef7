#include "base/csv.h"

#include "base/text.h"

namespace base::csv {

std::string cell(std::string_view text) {
  if (text.find_first_of(",\"\r\n") == std::string_view::npos) return std::string(text);
  return '"' + text::replace_all(std::string(text), "\"", "\"\"") + '"';
}

}  // namespace base::csv
