#include "models/inventory.h"

#include "base/numbers.h"
#include "base/text.h"

namespace models::inventory {

base::Result<double> parse_value(std::string typed) {
  if (base::text::trim(typed).empty()) return 0;
  // A point behind the comma is no thousands mark, and stays to be refused.
  if (const std::size_t comma = typed.find(','); comma != std::string::npos)
    typed = base::text::replace_all(typed.substr(0, comma), ".", "") + typed.substr(comma);
  if (const auto value = base::numbers::parse_euros(typed)) return *value;
  return base::fail("Wert: Bitte geben Sie einen Betrag ein, zum Beispiel 1.299,50.");
}

}  // namespace models::inventory
