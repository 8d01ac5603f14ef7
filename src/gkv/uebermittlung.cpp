#include "gkv/uebermittlung.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <fmt/format.h>

#include "base/digits.h"
#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "db/restore_lock.h"
#include "db/settings_db.h"
#include "gkv/auftragssatz.h"
#include "gkv/dateiname.h"
#include "gkv/latin1.h"
#include "gkv/leistungsbereich.h"
#include "gkv/nutzdaten.h"
#include "models/card_number.h"
#include "models/stammdaten.h"

namespace gkv::uebermittlung {
namespace {

using namespace db::billing_channel_db;
using absender::Absender;
using base::take;
using db::dta_keys_db::DTAKeysDb;
using models::rueckmelde::Aktion;
using models::rueckmelde::Ergebnis;
using std::filesystem::path;
namespace stammdaten = models::stammdaten;

// The kinds of failure, by the words with which each begins.
constexpr char rechnung[] = "Die Rechnung konnte nicht gelesen werden: ";
constexpr char empfaengerkennblatt[] = "Es fehlt ein Empfängerkennblatt: ";
constexpr char verpacken[] = "Das Verpacken schlug fehl: ";
constexpr char schreiben[] = "Die Datei konnte nicht geschrieben werden: ";
constexpr char datenbank[] = "Die Datenbank meldete: ";

[[noreturn]] void werfen(const char* art, const std::string& grund) { throw base::Failure({art + grund}); }

// "20260131080000"
std::string jetzt() { return base::digits::of(base::dates::format(base::dates::now())); }

std::string datum_acht(const std::string& text) {
  const std::string tag = base::digits::of(text);
  return (tag.size() >= 8 ? tag : jetzt()).substr(0, 8);
}

// The field holds ten characters. "INV-2025-03-0042" loses what is no digit, "INV-2025-11-12345" its century too.
std::string rechnungsnummer(const std::string& nummer) {
  constexpr std::size_t breite = 10;
  if (base::text::length(nummer) <= breite) return nummer;
  std::string kurz = base::digits::of(nummer);
  if (kurz.size() > breite) kurz.erase(0, 2);
  // What cannot be shortened is refused under the number that people know.
  return kurz.empty() || kurz.size() > breite ? nummer : kurz;
}

// An invoice notes the insurer's name; only where that has the form of an insured person's number is it taken for one.
std::string versichertennummer(const Rechnungszeile& zeile) {
  if (auto eigene = base::digits::without_blanks(zeile.insurance_id); !eigene.empty()) return eigene;
  if (!models::card_number::has_form(zeile.patient_insurance))
    werfen(rechnung, fmt::format("für {} ist keine Versichertennummer eingetragen", zeile.patient_name));
  return base::digits::without_blanks(zeile.patient_insurance);
}

std::string leistungstext(const Rechnungszeile& zeile) {
  std::string text = fmt::format("{} {} min {}", zeile.billing_category, zeile.service_type, zeile.duration_minutes);
  // The character set has no dashes, and every Leistungskomplex has one in its name.
  for (const char* strich : {"–", "—"}) text = base::text::replace_all(std::move(text), strich, "-");
  return leistungsbereich::mit_leistungsbereich(text, zeile.billing_category);
}

std::int64_t cent(double euro) {
  using Grenzen = std::numeric_limits<std::int64_t>;
  const double wert = euro * 100 + 0.5;
  if (std::abs(wert) >= 0x1p63) return wert > 0 ? Grenzen::max() : Grenzen::min();
  return std::isnan(wert) ? 0 : static_cast<std::int64_t>(wert);
}

std::string kennung_kuerzen(const std::string& text) {
  return latin1::decode(latin1::encode(text).value_or(text).substr(0, 15));
}

std::string transfer_nummer(const Rechnungskanal& kanal) {
  return kanal.dtnr && base::text::length(*kanal.dtnr) == 3 ? *kanal.dtnr : "001";
}

const char* uebertragungsweg(const std::string& code) {
  if (code == "smtp" || code == "email") return "2";
  if (code == "http" || code == "https" || code == "eXtra") return "3";
  if (code == "mtom") return "4";
  if (code == "dir" || code == "verzeichnis") return "5";
  return code == "synchron" ? "6" : "1";
}

// All that is settled before the invoice is read: to whom a channel goes, under which key and which name.
struct Sendung {
  Rechnungskanal kanal;
  AnnahmestelleEintrag stelle;
  std::string kennblatt;
  std::string vfmm;
  dateiname::Dateiname teile;
  std::string name;
};

AnnahmestelleEintrag annahmestelle_von(const KassenanbindungDb& kanaele, const Rechnungskanal& kanal) {
  for (const auto& stelle : take(kanaele.annahmestelle_alle(), datenbank))
    if (stelle.id == kanal.annahmestelle_id) return stelle;
  werfen(empfaengerkennblatt, fmt::format("die Annahmestelle {} des Kanals existiert nicht", kanal.annahmestelle_id));
}

std::string kennblatt_von(const DTAKeysDb& keys, const Rechnungskanal& kanal, const AnnahmestelleEintrag& stelle) {
  const auto id = kanal.dta_key_id ? kanal.dta_key_id : stelle.dta_key_id;
  if (!id)
    werfen(empfaengerkennblatt,
           fmt::format("weder Kanal noch Annahmestelle {} haben einen Empfängerschlüssel", stelle.name));
  const auto key = take(keys.get_key_by_id(*id), datenbank);
  if (!key) werfen(empfaengerkennblatt, fmt::format("der gebundene Schlüssel {} ist nicht in der Schlüsselliste", *id));
  if (!key->is_active) werfen(empfaengerkennblatt, fmt::format("der gebundene Schlüssel {} ist deaktiviert", *id));
  return key->public_key_pem;
}

VerfahrenEintrag aktives_verfahren(const KassenanbindungDb& kanaele) {
  for (const auto& verfahren : take(kanaele.verfahren_alle(), datenbank))
    if (verfahren.aktiv) return verfahren;
  werfen(datenbank, "kein aktives Verfahren im Register");
}

Sendung sendung_fuer(const KassenanbindungDb& kanaele, const DTAKeysDb& keys, std::int64_t kanal_id) {
  const auto kanal = take(kanaele.kanal(kanal_id), datenbank);
  if (!kanal) werfen(datenbank, fmt::format("kein Kanal mit der Id {} gefunden", kanal_id));
  Sendung sendung{.kanal = *kanal, .stelle = annahmestelle_von(kanaele, *kanal)};
  sendung.kennblatt = kennblatt_von(keys, *kanal, sendung.stelle);
  const VerfahrenEintrag verfahren = aktives_verfahren(kanaele);
  sendung.vfmm = take(stammdaten::verfahrensmerkmal(verfahren.code, true, verfahren.version), datenbank);
  sendung.teile = {'E', verfahren.code, verfahren.version,
                   base::numbers::parse<std::uint16_t>(kanal->datei_folge_nr.value_or("")).value_or(1)};
  sendung.name = take(sendung.teile.zusammensetzen(), schreiben);
  return sendung;
}

nutzdaten::Nutzdatendatei nutzdatendatei(const Sendung& sendung, const Absender& von,
                                         const std::vector<UebermitteltePosition>& positionen) {
  const std::string heute = jetzt().substr(0, 8);
  nutzdaten::Nutzdatendatei datei{.vorlauf = {.vfmm = sendung.vfmm,
                                              .absn = von.bbnr,
                                              .epnr = sendung.stelle.betriebsnummer,
                                              .ed = heute,
                                              .dtnr = sendung.teile.nummer,
                                              .naab = von.name}};
  for (const UebermitteltePosition& position : positionen)
    datei.saetze.push_back({.rgnr = position.rechnungsnummer,
                            .bnr = von.bbnr,
                            .gikz = von.gikz,
                            .reda = heute,
                            .vdat = position.datum,
                            .edat = position.datum,
                            .kvnr = position.versichertennummer,
                            .betr = position.betrag_cent,
                            .lfz = position.text});
  return datei;
}

auftragssatz::Auftragssatz auftrag(const Sendung& sendung, const Absender& von, const cms::Umschlag& umschlag) {
  return {.verfahren_kennung = sendung.vfmm,
          .transfer_nummer = transfer_nummer(sendung.kanal),
          .absender_eigner = von.eigner,
          .absender_physikalisch = kennung_kuerzen(von.physikalisch),
          .empfaenger_nutzer = sendung.stelle.betriebsnummer,
          .empfaenger_physikalisch = kennung_kuerzen(sendung.stelle.betriebsnummer),
          .dateiname = sendung.name,
          .datum_erstellung = jetzt(),
          .dateigroesse_nutzdaten = fmt::format("{:012}", umschlag.nutzdaten_groesse),
          .dateigroesse_uebertragung = fmt::format("{:012}", umschlag.umschlag_groesse),
          .satzformat = "TP5",
          .satzlaenge = fmt::format("{:05}", umschlag.satzlaenge),
          .blocklaenge = "00000016",
          .status = "0",
          .wiederholung = "00",
          .uebertragungsweg = uebertragungsweg(sendung.kanal.kanal_code),
          .info_und_fehlerfelder = "000000",
          .dateiname_physikalisch_oder_email = sendung.stelle.empfaenger_email,
          .datei_bezeichnung = fmt::format("Rechnung {}", sendung.kanal.rechnung_id)};
}

// The file's path, as a text to be shown. `ort` stands before it in an error.
std::string ablegen(const path& ordner, const std::string& name, std::string_view bytes, std::string_view ort = "") {
  static_cast<void>(base::files::make_folder(ordner));  // without it, the writing fails and says why
  const std::string pfad = base::text::valid((ordner / name).string());
  if (const auto geschrieben = base::files::write(ordner / name, bytes); !geschrieben)
    werfen(schreiben, fmt::format("{}{}: {}", ort, pfad, geschrieben.error().text));
  return pfad;
}

// A name comes round again after 999 channels, or is typed twice. What waits under it has not been collected yet, and
// only the same invoice for the same office may take its place.
void platz_pruefen(const path& ablage, const Uebermittlungspaket& paket) {
  std::error_code unlesbar;  // then the writing fails and says why
  path wartend = ablage / (paket.dateiname + ".AUF");
  if (exists(wartend, unlesbar)) {
    const auto auftrag = base::files::read(wartend);
    if (auftrag && auftragssatz::gleiche_sendung(*auftrag, paket.auftragssatz)) return;
  } else {
    wartend = ablage / paket.umschlag.dateiname;
    if (!exists(wartend, unlesbar)) return;
  }
  werfen(
      schreiben,
      fmt::format("{} wartet noch auf die Abholung und gehört zu einer anderen Rechnung oder Annahmestelle. Lege einen "
                  "Kanal mit einer anderen Dateifolgenummer an.",
                  base::text::valid(wartend.string())));
}

void kein_zweiter_weg(const KassenanbindungDb& kanaele, const Rechnungskanal& kanal) {
  for (const Versand& versand : take(kanaele.kanale_der_rechnung(kanal.rechnung_id), datenbank))
    if (versand.kanal_id != kanal.id && versand.zuletzt_am)
      throw base::Failure({"Die Rechnung wurde schon übermittelt. " + beschreibung(versand)});
}

// The archive keeps the copy that has the name already, and the later channel gets a folder of its own.
path archivordner(const KassenanbindungDb& kanaele, std::int64_t kanal_id, const path& archiv,
                  const std::string& name) {
  std::error_code unlesbar;  // then the writing fails and says why
  const bool vergeben =
      exists(archiv / name, unlesbar) &&
      !take(kanaele.archiviert_unter(kanal_id, base::text::valid((archiv / name).string())), datenbank);
  return vergeben ? archiv / fmt::format("kanal-{}", kanal_id) : archiv;
}

}  // namespace

Result<std::vector<UebermitteltePosition>> rechnungspositionen(const KassenanbindungDb& kanaele,
                                                               std::int64_t rechnung_id) {
  return db::attempt([&] {
    std::vector<UebermitteltePosition> positionen;
    for (const Rechnungszeile& zeile : take(kanaele.rechnungszeilen(rechnung_id), rechnung))
      positionen.push_back({rechnungsnummer(zeile.invoice_number), datum_acht(zeile.service_date),
                            versichertennummer(zeile), leistungstext(zeile), cent(zeile.amount)});
    return positionen;
  });
}

std::string beschreibung(const Versand& versand) {
  return fmt::format("Kanal #{} an {}: {}", versand.kanal_id, versand.annahmestelle,
                     versand.zuletzt_am ? base::dates::shown(*versand.zuletzt_am) : "noch nicht übermittelt");
}

tl::expected<Uebermittler, Startfehler> Uebermittler::open(const path& file) {
  using Stufe = Startfehler::Stufe;
  const auto an = [](Stufe stufe, const base::Error& error) { return tl::unexpected(Startfehler{stufe, error.text}); };
  auto kanaele = KassenanbindungDb::open(file);
  if (!kanaele) return an(Stufe::kanaele, kanaele.error());
  auto schluessel = DTAKeysDb::open(file);
  if (!schluessel) return an(Stufe::schluessel, schluessel.error());
  const auto einstellungen = db::settings_db::SettingsDb::open(file);
  if (!einstellungen) return an(Stufe::einstellungen, einstellungen.error());
  const auto profil = gkv::absender::absender_aus_einstellungen(*einstellungen);
  if (!profil) return an(Stufe::absenderprofil, profil.error());
  return Uebermittler(std::move(*kanaele), std::move(*schluessel), *profil);
}

Result<Uebermittlungspaket> Uebermittler::bauen_und_verpacken(const path& ablage, std::int64_t kanal_id) {
  return db::restore_lock::keep_restores_out().and_then(
      [&](const auto&) { return packen(ablage, kanal_id, Zweitversand::verweigert); });
}

Result<Uebermittlungspaket> Uebermittler::packen(const path& ablage, std::int64_t kanal_id, Zweitversand zweitversand) {
  return db::attempt([&] {
    const auto aufzeichnen = [&](Aktion aktion, Ergebnis ergebnis, const std::string& detail) {
      take(kanaele_.aktion_aufzeichnen(kanal_id, aktion, ergebnis, detail), datenbank);
    };
    const Sendung sendung = sendung_fuer(kanaele_, schluessel_, kanal_id);
    // It may have been cancelled or paid since the channel was made.
    take(kanaele_.rechnung_pruefen(sendung.kanal.rechnung_id), rechnung);
    if (zweitversand == Zweitversand::verweigert) kein_zweiter_weg(kanaele_, sendung.kanal);
    const auto positionen = take(rechnungspositionen(kanaele_, sendung.kanal.rechnung_id));
    if (positionen.empty()) {
      aufzeichnen(Aktion::validiert, Ergebnis::fehl_geschlagen, "die Rechnung enthält keine abrechenbaren Positionen");
      werfen(rechnung, "die Rechnung hat keine Positionen");
    }

    Uebermittlungspaket paket{.dateiname = sendung.name, .anzahl_saetze = positionen.size()};
    paket.nutzdaten = take(nutzdatendatei(sendung, absender_, positionen).kodieren(), rechnung);
    for (const UebermitteltePosition& position : positionen) paket.summe_cent += position.betrag_cent;
    if (const auto name = dateiname::Dateiname::zerlegen(sendung.name, {'E' + sendung.teile.verfahren}); !name) {
      aufzeichnen(Aktion::validiert, Ergebnis::fehl_geschlagen, name.error().text);
      werfen(schreiben, name.error().text);
    }
    aufzeichnen(Aktion::validiert, Ergebnis::erfolgreich,
                fmt::format("{} Datensätze formell geprüft, {} Bytes", paket.anzahl_saetze, paket.nutzdaten.size()));

    const std::string serialnummer = cms::serialnummer_aus_dem_pem(sendung.kennblatt);
    paket.umschlag = take(cms::bauen(sendung.name, serialnummer, sendung.kennblatt, paket.nutzdaten), verpacken);
    paket.auftragssatz = take(auftrag(sendung, absender_, paket.umschlag).kodieren(), verpacken);
    // Another program may be about to take the same name.
    take(kanaele_.ungestoert([&] {
      platz_pruefen(ablage, paket);
      paket.auftrag_pfad = ablegen(ablage, sendung.name + ".AUF", paket.auftragssatz);
      paket.umschlag_pfad = ablegen(ablage, paket.umschlag.dateiname, paket.umschlag.daten);
    }));
    aufzeichnen(Aktion::verpackt, Ergebnis::erfolgreich,
                fmt::format("{} Bytes Nutzdaten in {} Bytes Umschlag verpackt", paket.umschlag.nutzdaten_groesse,
                            paket.umschlag.umschlag_groesse));
    return paket;
  });
}

Result<Kettenbericht> Uebermittler::kette_durchlaufen(const path& ablage, std::int64_t kanal_id,
                                                      Zweitversand zweitversand) {
  return db::attempt([&] {
    const auto gehalten = take(db::restore_lock::keep_restores_out());
    const auto gelungen = [&](Aktion aktion, const std::string& detail) {
      take(kanaele_.aktion_aufzeichnen(kanal_id, aktion, Ergebnis::erfolgreich, detail), datenbank);
    };
    const Uebermittlungspaket paket = take(packen(ablage, kanal_id, zweitversand));

    const bool schon_gesendet = std::ranges::any_of(
        take(kanaele_.historie_lesen(kanal_id), datenbank),
        [](auto eintrag) { return eintrag.aktion == Aktion::gesendet || eintrag.aktion == Aktion::erneut_gesendet; });
    const Aktion senden = schon_gesendet ? Aktion::erneut_gesendet : Aktion::gesendet;
    gelungen(senden,
             fmt::format("{} an die Annahmestelle übergeben ({})", paket.umschlag.dateiname, bezeichnung(senden)));
    gelungen(Aktion::server_angenommen, "Übergabe an den Ablagekanal bestätigt");

    const std::string anfrage = fmt::format("A{}{:06}", absender_.bbnr, kanal_id);
    const std::string antwort = fmt::format("E{}{:06}", paket.dateiname, kanal_id);
    take(kanaele_.quittung_vermerken(kanal_id, {.anfrage_id = anfrage,
                                                .antwort_id = antwort,
                                                .bericht_code = "0000",
                                                .bericht_text = "Satzpaar formell und inhaltlich übernommen",
                                                .transport_bericht_code = "0000",
                                                .transport_bericht_text = "Annahme bestätigt"}),
         datenbank);
    gelungen(Aktion::quittung_empfangen, fmt::format("Anfrage {}, Antwort {}", anfrage, antwort));
    gelungen(
        Aktion::nutzdaten_bestaetigt,
        fmt::format("Annahmestelle meldet {0} verarbeitete Datensätze zurück (erwartet {0})", paket.anzahl_saetze));

    const path ordner = archivordner(kanaele_, kanal_id, ablage / "archiv", paket.umschlag.dateiname);
    const std::string archiv = ablegen(ordner, paket.umschlag.dateiname, paket.umschlag.daten, "Archiv ");
    gelungen(Aktion::archiviert, archiv);

    const auto endzustand = kanaele_.zustand_abgeleitet(kanal_id);
    if (!endzustand) werfen(datenbank, "Der Endzustand ließ sich nicht lesen: " + endzustand.error().text);
    return Kettenbericht{paket, archiv, *endzustand};
  });
}

}  // namespace gkv::uebermittlung
