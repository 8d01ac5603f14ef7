#include "gkv/absender.h"

#include <fmt/format.h>

#include "base/digits.h"
#include "base/text.h"
#include "db/settings_db.h"
#include "gkv/latin1.h"

namespace gkv::absender {

using base::fail;
using enum Einstellung::Regel;

const std::array<Einstellung, 5> einstellungen = {{
    {"kxm_absender_bbnr", "8-stellige Betriebsnummer", 8, genau_so_viele_ziffern, &Absender::bbnr},
    {"kxm_absender_eigner", "Eigner-Kennung des übermittelnden Dienstes", 9, genau_so_viele_ziffern, &Absender::eigner},
    {"kxm_absender_name", "Absendername im Vorlaufsatz", 50, hoechstens_so_viele_zeichen, &Absender::name},
    {"kxm_absender_gikz", "Gläubiger-Identifikationsnummer", 18, hoechstens_so_viele_zeichen, &Absender::gikz},
    {"kxm_absender_physikalisch", "physischer Absender, Kopfzeile des Kanals", 15, hoechstens_so_viele_zeichen,
     &Absender::physikalisch},
}};

base::Result<> Einstellung::pruefen(std::string_view wert) const {
  if (regel == genau_so_viele_ziffern) {
    if (!base::digits::only(wert)) return fail(fmt::format("{} muss aus Ziffern bestehen", label));
    if (wert.size() != breite)
      return fail(fmt::format("{} muss genau {} Ziffern haben, es sind {}", label, breite, wert.size()));
  }
  const auto bytes = latin1::encode(wert);
  if (!bytes) return fail(fmt::format("{}: {}", label, bytes.error().text));
  if (bytes->size() > breite)
    return fail(fmt::format("{} darf höchstens {} Zeichen haben, es sind {}", label, breite, bytes->size()));
  return {};
}

base::Result<> eingabe_pruefen(const Einstellung& einstellung, std::string_view wert) {
  wert = base::text::trim(wert);
  if (wert.empty()) return {};
  Einstellung im_satz = einstellung;
  if (einstellung.feld == &Absender::gikz) im_satz.breite = 15;
  return im_satz.pruefen(wert);
}

base::Result<Absender> absender_aus_einstellungen(const db::settings_db::SettingsDb& settings) {
  Absender absender;
  for (const Einstellung& einstellung : einstellungen) {
    const auto gespeichert = settings.get(einstellung.key);
    if (!gespeichert)
      return fail(fmt::format("Die Datenbank meldete: Einstellung {}: {}", einstellung.key, gespeichert.error().text));
    const std::string wert(base::text::trim(gespeichert->value_or("")));
    if (wert.empty()) continue;
    if (const auto geprueft = einstellung.pruefen(wert); !geprueft)
      return fail(
          fmt::format("Das Absenderprofil passt nicht: Einstellung {}: {}", einstellung.key, geprueft.error().text));
    absender.*einstellung.feld = wert;
  }
  return absender;
}

}  // namespace gkv::absender
