#include "business/billing/leistungskomplexe.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace business::leistungskomplexe {

const std::array<LkDefinition, 23> LK_DEFINITIONS = {{
    {"1", "Erweiterte kleine Körperpflege",
     "Aufsuchen/Verlassen des Bettes, An-/Auskleiden, Teilwäsche, Mund-/Zahnpflege, Kämmen.", 300,
     LkCategory::Grundpflege, false},
    {"2", "Kleine Körperpflege", "An-/Auskleiden, Teilwäsche, Mund-/Zahnpflege, Kämmen.", 200, LkCategory::Grundpflege,
     false},
    {"3", "Erweiterte große Körperpflege",
     "a) ohne Baden 450, b) mit Baden 600. Aufsuchen/Verlassen des Bettes, An-/Auskleiden, Waschen/Duschen/Baden, "
     "Rasur, Mund-/Zahnpflege, Kämmen.",
     600, LkCategory::Grundpflege, false},
    {"4", "Große Körperpflege", "An-/Auskleiden, Waschen/Duschen, Rasur, Mund-/Zahnpflege, Kämmen.", 400,
     LkCategory::Grundpflege, false},
    {"5", "Lagern/Betten",
     "Lagern, Bett machen/richten, Mobilisieren beim Betten. Nur in Kombination mit mindestens einem anderen LK.", 100,
     LkCategory::Grundpflege, true},
    {"6", "Hilfe bei der Nahrungsaufnahme",
     "Hilfe beim Aufsuchen/Verlassen des Essplatzes, Beaufsichtigung beim Essen/Trinken, Hygiene.", 250,
     LkCategory::Grundpflege, false},
    {"7a", "Darm- und Blasenentleerung (7a)",
     "Hilfe/Unterstützung bei Blasen-/Darmentleerung inkl. Entsorgung. Nur in combination with ≥ 1 other LK.", 80,
     LkCategory::Grundpflege, true},
    {"7b", "Darm- und Blasenentleerung (7b)",
     "An-/Auskleiden, Hilfen bei Blasen-/Darmentleerung (Inkontinenzversorgung, zur Toilette bringen), Intimpflege. "
     "Nicht neben LK 1–4.",
     200, LkCategory::Grundpflege, false},
    {"8", "Hilfestellung beim Verlassen/Wiederaufsuchen der Wohnung",
     "An-/Auskleiden im Zusammenhang mit dem Verlassen/Wiederaufsuchen der Wohnung, Treppensteigen. (je 70, i.d.R. 2×)",
     70, LkCategory::Grundpflege, false},
    {"9", "Begleitung außer Haus",
     "Begleitung bei Tätigkeiten, bei denen persönliches Erscheinen erforderlich ist (i.d.R. 3×/monatlich).", 600,
     LkCategory::Grundpflege, false},
    {"10", "Beheizen der Wohnung", "Beschaffung des Heizmaterials, Entsorgung der Rückstände, Heizen.", 120,
     LkCategory::Hauswirtschaft, false},
    {"11a", "Aufräumen der Wohnung (11a)",
     "Aufräumen, Trennung/Entsorgung von Abfall, Spülen. Nur in Kombination mit ≥ 1 other LK (11a + 11b nicht "
     "zusammen).",
     90, LkCategory::Hauswirtschaft, true},
    {"11b", "Reinigen der Wohnung (11b)",
     "Reinigung von Bad, Toilette, Küche, Wohn-/Schlafbereich, Saugen/Nassreinigung, Spülen. (11a + 11b nicht "
     "zusammen)",
     270, LkCategory::Hauswirtschaft, false},
    {"12", "Wechseln und Waschen der Wäsche und Kleidung",
     "Wechseln der Wäsche (auch Bettwäsche), Pflege der Wäsche/Kleidung, Einräumen. (i.d.R. 1×/week)", 480,
     LkCategory::Hauswirtschaft, false},
    {"13", "Einkaufen", "Einkaufs-/Speiseplan, Einkaufen, Einräumen. (i.d.R. 2×/week)", 240, LkCategory::Hauswirtschaft,
     false},
    {"14", "Zubereitung einer warmen Mahlzeit",
     "Kochen, Aufwärmen, Spülen, Reinigung des Arbeitsbereiches (nicht bei warmem Essen auf Rädern).", 270,
     LkCategory::Hauswirtschaft, false},
    {"15", "Zubereitung einer sonstigen Mahlzeit",
     "Zubereitung warm angelieferter Kost / sonstige Mahlzeit, Spülen, Reinigung.", 90, LkCategory::Hauswirtschaft,
     false},
    {"16a", "Erstbesuch (Pflegeplanung)",
     "Anamnese, Information, Beratung, Pflegeplanung, Angebot eines Pflegevertrages.", 700, LkCategory::Pflegeplanung,
     false},
    {"16b", "Folgebesuch (Pflegeplanung)",
     "Bei gravierender Änderung des Pflegezustandes oder notwendiger Erhebung von Pflegerisiken.", 300,
     LkCategory::Pflegeplanung, false},
    {"17a", "Einsatzpauschale (tags 06–22)", "Mo–Fr 06:00–22:00. Eine pro Leistungstag (nicht mit LK 18/19).", 65,
     LkCategory::Einsatzpauschale, false},
    {"17b", "Einsatzpauschale (night/weekend)",
     "Mo–Fr 22:00–06:00, Wochenende, Feiertage (nicht in LK 17a-Zeiten). Eine pro Leistungstag.", 130,
     LkCategory::Einsatzpauschale, false},
    {"19", "Wohngemeinschaft Demenz (Tagespauschale)",
     "All LK 1–16 + 20 in a dementia WG. Halve for Abwesenheit > 6h. LK 17 nicht abrechenbar.", 1857,
     LkCategory::Wohngemeinschaft, false},
    {"20", "Betreuungsleistungen",
     "Begleitung, Beschäftigung, Beaufsichtigung, Hilfen, Unterstützung bei der Nutzung von Angeboten. Allein, neben "
     "LK 1–19 und mehrfach pro Einsatz abrechenbar.",
     100, LkCategory::Betreuung, false},
}};

const char* as_str(LkCategory category) {
  constexpr std::array names = {"Grundpflege",   "Hauswirtschaft",   "Betreuung",
                                "Pflegeplanung", "Einsatzpauschale", "Wohngemeinschaft"};
  return names[static_cast<std::size_t>(category)];
}

const LkDefinition* find_lk(std::string_view code) {
  const auto found = std::find_if(LK_DEFINITIONS.begin(), LK_DEFINITIONS.end(),
                                  [&](const LkDefinition& lk) { return lk.code == code; });
  return found == LK_DEFINITIONS.end() ? nullptr : &*found;
}

std::optional<double> parse_punktwert(std::string_view text) {
  std::string typed = base::text::replace_all(std::string(base::text::trim(text)), " ", "");
  std::replace(typed.begin(), typed.end(), ',', '.');
  const auto value = base::numbers::parse<double>(typed);
  if (!value || !(*value > 0 && *value < 1)) return std::nullopt;
  return value;
}

double price(const LkDefinition& lk, double punktwert) { return base::numbers::whole_cents(lk.points * punktwert); }

std::vector<LkPlausibilityResult> check_visit(const std::vector<std::string_view>& day) {
  std::vector<LkPlausibilityResult> findings;
  const auto count = [&](std::string_view code) { return std::ranges::count(day, code); };
  const auto find = [&](std::string_view rule, std::vector<std::string_view> codes, std::string_view message) {
    findings.push_back({rule, message, std::move(codes)});
  };

  if (const LkDefinition* only = day.size() == 1 ? find_lk(day.front()) : nullptr; only && only->requires_other_lk)
    find(only->code, {only->code}, "Nur in Kombination mit mindestens einem anderen Leistungskomplex abrechenbar.");
  if (count("11a") && count("11b"))
    find("11a/11b", {"11a", "11b"}, "LK 11a und LK 11b dürfen nicht im selben Einsatz abgerechnet werden.");
  if (count("7b"))
    for (const char* code : {"1", "2", "3", "4"})
      if (count(code))
        find("7b", {"7b", code}, "Intimpflege mit An-/Auskleiden neben Körperpflege (LK 1–4): Kombination prüfen.");
  if (count("17a") + count("17b") > 1)
    find("17a/17b", {"17a", "17b"}, "Maximal eine Einsatzpauschale (LK 17a/17b) pro Leistungstag.");
  if (count("17a") + count("17b") > 0 && count("19"))
    find("17a/17b + 19", {"17a", "17b", "19"},
         "Einsatzpauschale (LK 17) ist neben LK 19 (WG-Demenz Tagespauschale) nicht abrechenbar.");
  if (count("17a") && count("17b"))
    find("17a + 17b", {"17a", "17b"},
         "Maximal eine Einsatzpauschale pro Leistungstag (LK 17a Mo–Fr 06–22 ODER LK 17b Nacht/Wochenende).");
  if (count("19"))
    for (const LkDefinition& lk : LK_DEFINITIONS)
      if (count(lk.code) && lk.code != "19" && lk.category != LkCategory::Einsatzpauschale)
        find("19", {"19", lk.code},
             "WG-Demenz (LK 19) umfasst LK 1–16/20 des Tages — zusätzliche LK prüfen (Abwesenheit > 6h?).");
  return findings;
}

}  // namespace business::leistungskomplexe
