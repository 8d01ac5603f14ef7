#include "base/xml.h"

#include <algorithm>

#include <fmt/format.h>

namespace base::xml {

Result<> check_characters(std::string_view document) {
  const auto found = std::ranges::find_if(
      document, [](unsigned char byte) { return byte < ' ' && byte != '\t' && byte != '\n' && byte != '\r'; });
  if (found == document.end()) return {};
  std::string_view before(document.begin(), found);
  before.remove_prefix(before.find_last_of(">\"\n ") + 1);
  return fail(fmt::format("Der Text enthält nach '{}' ein unsichtbares Steuerzeichen (U+{:04X}). Bitte entfernen.",
                          before, static_cast<int>(*found)));
}

}  // namespace base::xml
