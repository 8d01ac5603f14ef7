#include "gkv/berichte.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "db/with_store.h"

namespace gkv::berichte {
namespace {

using namespace db::billing_channel_db;
using base::Result;
using base::take;
using uebermittlung::Startfehler;

bool abgelaufen(const ZertifikatEintrag& zertifikat) { return zertifikat.abgelaufen(base::dates::today()); }

const char* hindernis(const std::vector<ZertifikatEintrag>& zertifikate) {
  if (std::ranges::any_of(zertifikate, abgelaufen)) return "Zertifikat abgelaufen";
  for (const ZertifikatEintrag& zertifikat : zertifikate)
    if (const auto zustand = base::enums::from_code<Zertifikatszustand>(zertifikat.zustand))
      return base::enums::row_of(*zustand).label;
  return "kein eigenes Zertifikat eingerichtet";
}

std::string zeilen(const std::vector<Versand>& kanaele) {
  std::vector<std::string> zeilen;
  for (const Versand& kanal : kanaele) zeilen.push_back(uebermittlung::beschreibung(kanal));
  return base::text::join(zeilen, "\n");
}

std::string nicht_gestartet(const Startfehler& fehler) {
  switch (fehler.stufe) {
    case Startfehler::Stufe::kanaele:
      return "Die Kanaldatenbank ist nicht lesbar: " + fehler.text;
    case Startfehler::Stufe::schluessel:
      return "Die Schlüsseldatenbank ist nicht lesbar: " + fehler.text;
    case Startfehler::Stufe::einstellungen:
      return "Die Programmeinstellungen sind nicht lesbar: " + fehler.text;
    case Startfehler::Stufe::absenderprofil:
      break;
  }
  return fehler.text +
         "\n\nRichte in den Einstellungen die Felder kxm_absender_bbnr, kxm_absender_eigner, kxm_absender_name, "
         "kxm_absender_gikz und kxm_absender_physikalisch ein.";
}

}  // namespace

Result<Uebersicht> uebersicht() {
  return base::prefixed(
      "Datenbank nicht lesbar: ", db::attempt([] {
        KassenanbindungDb store = take(KassenanbindungDb::open());
        store.seed_verfahren();
        auto kanaele = take(store.kanale_alle());
        const auto zertifikate = take(store.zertifikat_alle());
        std::string text =
            take(store.senden_moeglich())
                ? fmt::format("Senden möglich · {} Kanal/Kanäle in der Übersicht · {} Annahmestellen registriert",
                              kanaele.size(), take(store.annahmestelle_alle()).size())
                : fmt::format("Senden blockiert — {}", hindernis(zertifikate));
        // Nothing removes a certificate, so one that has expired must not warn for ever.
        if (std::ranges::any_of(zertifikate, [](const auto& z) { return z.ablauf_warnung && !abgelaufen(z); }))
          text += "  Mindestens ein Zertifikat läuft bald ab.";
        return Uebersicht{std::move(text), std::move(kanaele)};
      }));
}

Result<std::string> historie(std::int64_t kanal_id) {
  const auto schritte = db::with_store(&KassenanbindungDb::historie_lesen, kanal_id);
  if (!schritte) return base::fail("Historie nicht lesbar: " + schritte.error().text);
  std::string text = fmt::format("Abgeleiteter Zustand: {}\n\n", bezeichnung(models::rueckmelde::ableiten(*schritte)));
  int nummer = 0;
  for (const auto& schritt : *schritte)
    text += fmt::format("{}. {} — {}\n", ++nummer, bezeichnung(schritt.aktion), bezeichnung(schritt.ergebnis));
  if (std::ranges::count(*schritte, models::rueckmelde::Aktion::server_angenommen, &RueckmeldeEintrag::aktion) > 0)
    text += fmt::format("\n{}\n", uebermittlung::selbst_senden);
  return schritte->empty() ? text + "Keine Aktionen aufgezeichnet.\n" : text;
}

Result<std::string> kanaele_der_rechnung(std::int64_t rechnung_id) {
  return db::with_store(&KassenanbindungDb::kanale_der_rechnung, rechnung_id).map(zeilen);
}

Result<std::string> schon_uebermittelt(std::int64_t kanal_id) {
  return db::attempt([&] {
    const KassenanbindungDb store = take(KassenanbindungDb::open());
    const auto kanal = take(store.kanal(kanal_id));
    if (!kanal) return std::string();  // the transmission says so
    auto kanaele = take(store.kanale_der_rechnung(kanal->rechnung_id));
    std::erase_if(kanaele, [](const Versand& anderer) { return !anderer.zuletzt_am; });
    return zeilen(kanaele);
  });
}

Result<std::string> uebermitteln(std::int64_t kanal_id, uebermittlung::Zweitversand zweitversand) {
  auto uebermittler = uebermittlung::Uebermittler::open();
  if (!uebermittler) return base::fail(nicht_gestartet(uebermittler.error()));
  const auto bericht = uebermittler->kette_durchlaufen(uebermittlung::standard_ablage, kanal_id, zweitversand);
  if (!bericht)
    return base::fail(fmt::format(
        "Die Kette bricht an dieser Stufe ab: {}\n\nÜbliche Ursachen: die Rechnung hat keine Positionen, es "
        "ist kein Schlüssel gebunden oder kein Zertifikat eingerichtet.",
        bericht.error().text));
  const auto& paket = bericht->paket;
  return fmt::format(
      "Die Kette ist vollständig durchgelaufen:\n\n"
      "  {} Datensätze, {} Bytes Nutzdaten, {} Bytes Umschlag\n"
      "  Auftragssatz: {}\n"
      "  Umschlag: {}\n"
      "  Archiv: {}\n\n"
      "  Endzustand: {}\n\n{}",
      paket.anzahl_saetze, paket.umschlag.nutzdaten_groesse, paket.umschlag.umschlag_groesse, paket.auftrag_pfad,
      paket.umschlag_pfad, bericht->archiv_pfad, bezeichnung(bericht->endzustand), uebermittlung::selbst_senden);
}

}  // namespace gkv::berichte
