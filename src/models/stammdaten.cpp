#include "models/stammdaten.h"

#include <fmt/format.h>

#include "base/digits.h"
#include "base/text.h"

namespace models::stammdaten {

base::Result<std::string> verfahrensmerkmal(std::string_view verfahren, bool echtdaten, std::uint8_t version) {
  if (base::text::length(verfahren) != 3)
    return base::fail(
        fmt::format("Der Verfahrenscode muss 3-stellig sein (z. B. PFL, PFU), gefunden: {:?}.", verfahren));
  if (version > 9)
    return base::fail(fmt::format("Die Versionsziffer muss zwischen 0 und 9 liegen, gefunden: {}.", version));
  return fmt::format("{}{}{}", echtdaten ? 'E' : 'T', verfahren, version);
}

base::Result<std::string> betriebsnummer_validieren(std::string_view text) {
  if (text.size() != 8 || !base::digits::only(text))
    return base::fail(fmt::format("Die Betriebsnummer muss 8-stellig und rein numerisch sein, gefunden: {:?}.", text));
  return std::string(text);
}

std::vector<std::string> verfahrenscodes(std::string_view text) {
  std::vector<std::string> codes = base::text::listed(text);
  for (std::string& code : codes)
    for (char& zeichen : code)
      if (zeichen >= 'a' && zeichen <= 'z') zeichen += 'A' - 'a';
  return codes;
}

}  // namespace models::stammdaten
