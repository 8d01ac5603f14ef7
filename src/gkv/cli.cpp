#include "gkv/cli.h"

#include <fmt/format.h>

#include "base/files.h"
#include "base/numbers.h"
#include "gkv/auftragssatz.h"
#include "gkv/dateiname.h"
#include "gkv/tp5.h"
#include "gkv/uebermittlung.h"

namespace gkv::cli {
namespace {

using base::Result;
using std::filesystem::path;
using uebermittlung::Startfehler;

constexpr char hilfe[] = R"(TP5 – Kassenanbindung (§ 105 SGB XI, GGT-Richtlinien v4.09.16)

Verwendung:
  kestrowandelin tp5                     – diese Hilfe
  kestrowandelin tp5 muster [zielordner] – Musterdateien erzeugen
  kestrowandelin tp5 uebermitteln <db> <kanal-id> [ablage]  – einen Kanal vollständig durchlaufen

Standard-Zielordner: tests/gkv_fixtures/
Erzeugte Dateien:
  muster_vosz.txt       Vorlaufsatz (105 Bytes, ISO-8859-1)
  muster_ncsz.txt       Nachlaufsatz (63 Bytes)
  muster_dbfe.txt       Verarbeitungs-Rückmeldung NCSZH10 (76 Bytes)
  muster_EPFL1001.AUF   Auftragssatz (348 Bytes, 37 Elemente))";

template <class... Values>
auto abbruch(fmt::format_string<Values...> text, Values&&... values) {
  return base::fail(fmt::format(text, std::forward<Values>(values)...));
}

Result<> muster(const std::string& ordner) {
  if (const auto angelegt = base::files::make_folder(ordner); !angelegt)
    return abbruch("Zielordner {} konnte nicht angelegt werden: {}", ordner, angelegt.error().text);
  const tp5::Vosz vorlauf{"EPFL0", "12345678", "87654321", "20260101", 1, "Kestrowandelin Musterdaten"};
  const auftragssatz::Auftragssatz auftrag{.verfahren_kennung = vorlauf.vfmm,
                                           .transfer_nummer = "001",
                                           .absender_eigner = vorlauf.absn,
                                           .absender_physikalisch = "dta@kx.invalid",
                                           .empfaenger_nutzer = vorlauf.epnr,
                                           .empfaenger_physikalisch = "dta@gkv.invalid",
                                           .dateiname = *dateiname::Dateiname{'E', "PFL", 1, 1}.zusammensetzen(),
                                           .datum_erstellung = vorlauf.ed + "080000",
                                           .uebertragungsweg = "0",
                                           .datei_bezeichnung = "Kestrowandelin Musterdatei"};
  const std::pair<const char*, std::string> dateien[] = {
      {"muster_vosz.txt", *vorlauf.kodieren()},
      {"muster_ncsz.txt", *tp5::Ncsz{vorlauf, 1}.kodieren()},
      {"muster_dbfe.txt", *tp5::Dbfe{"NCSZH10", "00000001 verarbeitete Datensaetze"}.kodieren()},
      {"muster_EPFL1001.AUF", *auftrag.kodieren()}};

  fmt::print("📦 TP5-Musterdateien werden erzeugt in: {}\n", ordner);
  for (const auto& [name, bytes] : dateien) {
    const path datei = path(ordner) / name;
    if (const auto geschrieben = base::files::write(datei, bytes); !geschrieben)
      return abbruch("Konnte {} nicht schreiben: {}", datei.string(), geschrieben.error().text);
    fmt::print("   ✅ {} ({} Bytes)\n", name, bytes.size());
  }
  fmt::print("✅ 4 Musterdateien erzeugt (deterministisch, jederzeit reproduzierbar).\n");
  return {};
}

Result<> nicht_gestartet(const Startfehler& fehler, const std::string& datenbank) {
  switch (fehler.stufe) {
    case Startfehler::Stufe::kanaele:
      return abbruch("Die Kanaldatenbank '{}' ist nicht lesbar: {}", datenbank, fehler.text);
    case Startfehler::Stufe::schluessel:
      return abbruch("Die Schlüsseldatenbank '{}' ist nicht lesbar: {}", datenbank, fehler.text);
    case Startfehler::Stufe::einstellungen:
      return abbruch("Die Programmeinstellungen sind nicht lesbar: {}", fehler.text);
    case Startfehler::Stufe::absenderprofil:
      break;
  }
  return abbruch(
      "{}\n"
      "   Richte in den Einstellungen die Felder kxm_absender_bbnr,\n"
      "   kxm_absender_eigner, kxm_absender_name, kxm_absender_gikz\n"
      "   und kxm_absender_physikalisch ein.",
      fehler.text);
}

Result<> uebermitteln(std::span<const std::string> arguments) {
  if (arguments.empty())
    return abbruch(
        "Es fehlt der Pfad zur Datenbankdatei.\n"
        "   Beispiel: kestrowandelin tp5 uebermitteln kestrowandelin.db 7");
  if (arguments.size() < 2) return abbruch("Es fehlt die Kanalnummer (die id des Kanals).");
  const auto kanal_id = base::numbers::parse<std::int64_t>(arguments[1]).value_or(0);
  if (kanal_id <= 0) return abbruch("Die Kanalnummer '{}' ist keine positive Zahl.", arguments[1]);
  const std::string& datenbank = arguments[0];
  const std::string ablage = arguments.size() > 2 ? arguments[2] : uebermittlung::standard_ablage;

  auto uebermittler = uebermittlung::Uebermittler::open(datenbank);
  if (!uebermittler) return nicht_gestartet(uebermittler.error(), datenbank);
  fmt::print("Kanal {} – Übermittlung über '{}'\n", kanal_id, datenbank);
  fmt::print("  Absender: {} ({})\n", uebermittler->absender().name, uebermittler->absender().bbnr);
  fmt::print("  Ablage:   {}\n\n", ablage);

  const auto bericht = uebermittler->kette_durchlaufen(ablage, kanal_id);
  if (!bericht)
    return abbruch(
        "Die Kette bricht an dieser Stufe ab: {}\n"
        "   Übliche Ursachen: die Rechnung hat keine Positionen, es ist\n"
        "   kein Schlüssel gebunden oder kein Zertifikat eingerichtet.",
        bericht.error().text);
  const auto& paket = bericht->paket;
  fmt::print("✅ Geprüft und verpackt: {} Datensätze, {} Bytes Nutzdaten, {} Bytes Umschlag\n", paket.anzahl_saetze,
             paket.nutzdaten.size(), paket.umschlag.umschlag_groesse);
  fmt::print("   Auftragssatz: {}\n", paket.auftrag_pfad);
  fmt::print("   Umschlag:     {}\n", paket.umschlag_pfad);
  fmt::print("✅ Dem Transport übergeben: {}\n", paket.umschlag.dateiname);
  fmt::print("✅ Transport angenommen\n");
  fmt::print("✅ Quittung empfangen, Datensätze bestätigt\n");
  fmt::print("✅ Archiviert unter {}\n", bericht->archiv_pfad);
  fmt::print("✅ Endzustand des Kanals: {}\n", bezeichnung(bericht->endzustand));
  fmt::print("   {}\n", uebermittlung::selbst_senden);
  return {};
}

Result<> ausfuehren(std::span<const std::string> arguments) {
  const std::string befehl = arguments.empty() ? "hilfe" : arguments.front();
  if (befehl == "muster") return muster(arguments.size() > 1 ? arguments[1] : "tests/gkv_fixtures");
  if (befehl == "uebermitteln") return uebermitteln(arguments.subspan(1));
  if (befehl != "hilfe" && befehl != "--hilfe" && befehl != "-h")
    return abbruch("Unbekannter TP5-Befehl: '{}'\n\n{}", befehl, hilfe);
  fmt::print("{}\n", hilfe);
  return {};
}

}  // namespace

int run(std::span<const std::string> arguments) {
  const Result<> ausgang = ausfuehren(arguments);
  if (!ausgang) fmt::print("❌ {}\n", ausgang.error().text);
  return ausgang ? 0 : 1;
}

}  // namespace gkv::cli
