#include "gkv/dateiname.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"

namespace gkv::dateiname {
namespace {

auto verstoss(const std::string& grund) {
  return base::fail(
      fmt::format("Die Datei entspricht nicht der Namenskonvention: {} (z. B. EDUA0xxx / ESOL0xxx)!", grund));
}

auto unzulaessiges_kennzeichen(std::string_view zeichen) {
  return verstoss(
      fmt::format("Das Kennzeichen '{}' ist unzulässig — 'E' für Echtdaten oder 'T' für Testdaten", zeichen));
}

auto unbekanntes_verfahren(std::string_view praefix) {
  return verstoss(fmt::format("Das Präfix '{}' gehört zu keinem konfigurierten Verfahren", praefix));
}

auto versionsziffer_nicht_numerisch(std::string_view zeichen) {
  return verstoss(fmt::format("Die Versionsziffer '{}' ist nicht numerisch", zeichen));
}

auto nummer_nicht_numerisch(std::string_view teil) {
  return verstoss(fmt::format("Die laufende Nummer '{}' ist nicht numerisch", teil));
}

}  // namespace

base::Result<std::string> Dateiname::zusammensetzen() const {
  if (kennzeichen != 'E' && kennzeichen != 'T') return unzulaessiges_kennzeichen({&kennzeichen, 1});
  if (verfahren.size() != 3) return unbekanntes_verfahren(kennzeichen + verfahren);
  if (versionsziffer > 9) return versionsziffer_nicht_numerisch("?");
  if (nummer > 999) return nummer_nicht_numerisch(fmt::to_string(nummer));
  return fmt::format("{}{}{}{:03}", kennzeichen, verfahren, versionsziffer, nummer);
}

base::Result<Dateiname> Dateiname::zerlegen(std::string_view name, const std::vector<std::string>& praefixe) {
  using base::text::first;
  if (const std::size_t laenge = base::text::length(name); laenge != 8)
    return verstoss(fmt::format("{} Zeichen statt 8", laenge));
  if (name.front() != 'E' && name.front() != 'T') return unzulaessiges_kennzeichen(first(name, 1));
  const std::string praefix = first(name, 4);
  if (std::ranges::count(praefixe, praefix) == 0) return unbekanntes_verfahren(praefix);
  name.remove_prefix(praefix.size());
  const auto version = base::numbers::parse<std::uint8_t>(name.substr(0, 1));
  if (!version) return versionsziffer_nicht_numerisch(first(name, 1));
  const auto laufend = base::numbers::parse<std::uint16_t>(name.substr(1));
  if (!laufend) return nummer_nicht_numerisch(name.substr(1));
  return Dateiname{praefix.front(), praefix.substr(1), *version, *laufend};
}

}  // namespace gkv::dateiname
