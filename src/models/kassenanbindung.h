#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/dates.h"
#include "base/enums.h"
#include "base/record.h"
#include "base/text.h"

// What the data exchange with the statutory insurers keeps. States are held as the texts that are stored.
namespace models::kassenanbindung {

enum class Zertifikatszustand {
  unbekannt,
  fertig_konfiguriert,
  kein_privater_schluessel,
  antrag_nicht_gestellt,
  antwort_nicht_eingelesen,
  zu_wenig_zertifikate,
  abgelaufen,
  beantragt
};

// In the order in which they are offered.
constexpr auto table_of(Zertifikatszustand) {
  using Row = base::enums::Row<Zertifikatszustand>;
  using enum Zertifikatszustand;
  return std::array{
      Row{fertig_konfiguriert, "fertig_konfiguriert", "", "Fertig eingerichtet"},
      Row{beantragt, "beantragt", "", "Antrag gestellt (wartet)"},
      Row{antwort_nicht_eingelesen, "antwort_nicht_eingelesen", "", "Antwort nicht eingelesen"},
      Row{kein_privater_schluessel, "kein_privater_schluessel", "", "Kein privater Schlüssel"},
      Row{antrag_nicht_gestellt, "antrag_nicht_gestellt", "", "Antrag nicht gestellt"},
      Row{zu_wenig_zertifikate, "zu_wenig_zertifikate", "", "Zu wenige Zertifikate"},
      Row{abgelaufen, "abgelaufen", "", "Abgelaufen"},
      Row{unbekannt, "unbekannt", "", "Unbekannt"},
  };
}

// A procedure under which files may be sent.
struct VerfahrenEintrag {
  std::int64_t id = 0;
  std::string code;  // "PFL"
  std::uint8_t version = 0;
  std::string bezeichnung;
  bool aktiv = true;
  base::dates::DateTime erstellt_am;
  base::dates::DateTime aktualisiert_am;

  static constexpr auto fields() {
    using base::field;
    using Self = VerfahrenEintrag;
    return std::tuple{field("id", &Self::id),
                      field("code", &Self::code),
                      field("version", &Self::version),
                      field("bezeichnung", &Self::bezeichnung),
                      field("aktiv", &Self::aktiv),
                      field("erstellt_am", &Self::erstellt_am),
                      field("aktualisiert_am", &Self::aktualisiert_am)};
  }
};

// An office that accepts data for the insurers.
struct AnnahmestelleEintrag {
  std::int64_t id = 0;
  std::string betriebsnummer;
  std::string name;
  std::string empfaenger_email;
  std::string kanal = "smtp";  // the route
  std::optional<std::string> alternativ_kanal;
  std::optional<std::int64_t> dta_key_id;
  bool aktiv = true;
  base::dates::DateTime erstellt_am;
  base::dates::DateTime aktualisiert_am;
  std::vector<std::string> verfahrenscodes;  // the store joins and splits them

  static constexpr auto fields() {
    using base::field;
    using Self = AnnahmestelleEintrag;
    return std::tuple{field("id", &Self::id),
                      field("betriebsnummer", &Self::betriebsnummer),
                      field("name", &Self::name),
                      field("empfaenger_email", &Self::empfaenger_email),
                      field("kanal", &Self::kanal),
                      field("alternativ_kanal", &Self::alternativ_kanal),
                      field("dta_key_id", &Self::dta_key_id),
                      field("aktiv", &Self::aktiv),
                      field("erstellt_am", &Self::erstellt_am),
                      field("aktualisiert_am", &Self::aktualisiert_am)};
  }
};

// What is noted about one of the service's own certificates.
struct ZertifikatEintrag {
  std::int64_t id = 0;
  std::string bezeichnung;
  std::string zustand;
  std::optional<std::string> gueltig_bis;  // as typed
  bool ablauf_warnung = false;
  std::optional<std::string> notiz;
  base::dates::DateTime erstellt_am;
  base::dates::DateTime aktualisiert_am;

  // Whether the last day has passed, where one can be read.
  bool abgelaufen(base::dates::Date heute) const {
    const std::string typed(base::text::trim(gueltig_bis.value_or("")));
    const auto tag = base::dates::parse_date(typed);
    const auto letzter = tag ? tag : base::dates::parse_shown(typed);
    return letzter && *letzter < heute;
  }

  static constexpr auto fields() {
    using base::field;
    using Self = ZertifikatEintrag;
    return std::tuple{field("id", &Self::id),
                      field("bezeichnung", &Self::bezeichnung),
                      field("zustand", &Self::zustand),
                      field("gueltig_bis", &Self::gueltig_bis),
                      field("ablauf_warnung", &Self::ablauf_warnung),
                      field("notiz", &Self::notiz),
                      field("erstellt_am", &Self::erstellt_am),
                      field("aktualisiert_am", &Self::aktualisiert_am)};
  }
};

// One invoice on its way to one office.
struct Rechnungskanal {
  std::int64_t id = 0;
  std::int64_t rechnung_id = 0;
  std::int64_t annahmestelle_id = 0;
  std::string zustand;
  std::string transport_ergebnis;
  std::string inhalt_ergebnis;
  std::string kanal_code;  // the route
  std::optional<std::string> alternativ_kanal_code;
  std::int64_t versuche = 0;  // transports that failed
  std::optional<std::string> letzte_fehler;
  std::optional<std::string> anfrage_id;
  std::optional<std::string> antwort_id;
  std::optional<std::string> prozess_id;
  std::optional<std::string> bericht_code;
  std::optional<std::string> bericht_text;
  std::optional<std::string> transport_bericht_code;
  std::optional<std::string> transport_bericht_text;
  std::optional<std::int64_t> dta_key_id;  // goes before the office's
  std::optional<std::int64_t> zertifikat_id;
  std::optional<std::string> datei_folge_nr;
  std::optional<std::string> dtnr;  // shown as the file name
  std::optional<std::string> auftragssatz_pfad;
  std::optional<std::string> archiv_pfad;
  std::optional<std::string> unterschrift_algo;
  std::optional<std::string> komprimierung;
  std::optional<base::dates::DateTime> gesendet_am;
  std::optional<base::dates::DateTime> quittung_am;
  std::optional<base::dates::DateTime> archiviert_am;
  bool ablauf_warnung = false;

  static constexpr auto fields() {
    using base::field;
    using Self = Rechnungskanal;
    return std::tuple{field("id", &Self::id),
                      field("rechnung_id", &Self::rechnung_id),
                      field("annahmestelle_id", &Self::annahmestelle_id),
                      field("zustand", &Self::zustand),
                      field("transport_ergebnis", &Self::transport_ergebnis),
                      field("inhalt_ergebnis", &Self::inhalt_ergebnis),
                      field("kanal_code", &Self::kanal_code),
                      field("alternativ_kanal_code", &Self::alternativ_kanal_code),
                      field("versuche", &Self::versuche),
                      field("letzte_fehler", &Self::letzte_fehler),
                      field("anfrage_id", &Self::anfrage_id),
                      field("antwort_id", &Self::antwort_id),
                      field("prozess_id", &Self::prozess_id),
                      field("bericht_code", &Self::bericht_code),
                      field("bericht_text", &Self::bericht_text),
                      field("transport_bericht_code", &Self::transport_bericht_code),
                      field("transport_bericht_text", &Self::transport_bericht_text),
                      field("dta_key_id", &Self::dta_key_id),
                      field("zertifikat_id", &Self::zertifikat_id),
                      field("datei_folge_nr", &Self::datei_folge_nr),
                      field("dtnr", &Self::dtnr),
                      field("auftragssatz_pfad", &Self::auftragssatz_pfad),
                      field("archiv_pfad", &Self::archiv_pfad),
                      field("unterschrift_algo", &Self::unterschrift_algo),
                      field("komprimierung", &Self::komprimierung),
                      field("gesendet_am", &Self::gesendet_am),
                      field("quittung_am", &Self::quittung_am),
                      field("archiviert_am", &Self::archiviert_am),
                      field("ablauf_warnung", &Self::ablauf_warnung)};
  }
};

// As much of a channel as the overview shows.
struct Kanalzeile {
  std::int64_t id = 0;
  std::int64_t rechnung_id = 0;
  std::string annahmestelle;  // its name
  std::string zustand;
  std::string kanal_code;
  std::int64_t versuche = 0;
  std::optional<std::string> letzte_fehler;
  std::optional<std::string> dtnr;

  static constexpr auto fields() {
    using base::field;
    using Self = Kanalzeile;
    return std::tuple{field("id", &Self::id),
                      field("rechnung_id", &Self::rechnung_id),
                      field("annahmestelle", &Self::annahmestelle),
                      field("zustand", &Self::zustand),
                      field("kanal_code", &Self::kanal_code),
                      field("versuche", &Self::versuche),
                      field("letzte_fehler", &Self::letzte_fehler),
                      field("dtnr", &Self::dtnr)};
  }
};

// One of an invoice's channels, and when its files were last made ready or sent.
struct Versand {
  std::int64_t kanal_id = 0;
  std::string annahmestelle;  // its name
  std::optional<base::dates::DateTime> zuletzt_am;

  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("kanal_id", &Versand::kanal_id), field("annahmestelle", &Versand::annahmestelle),
                      field("zuletzt_am", &Versand::zuletzt_am)};
  }
};

// A line of an invoice, with what the insurer must know of the invoice and its patient.
struct Rechnungszeile {
  std::string invoice_number;
  std::string patient_name;
  std::string patient_insurance;  // as the invoice has it
  std::string insurance_id;       // the patient's
  std::string service_type;
  std::string service_date;
  std::int64_t duration_minutes = 0;
  double amount = 0;
  std::string billing_category;

  static constexpr auto fields() {
    using base::field;
    using Self = Rechnungszeile;
    return std::tuple{field("invoice_number", &Self::invoice_number),       field("patient_name", &Self::patient_name),
                      field("patient_insurance", &Self::patient_insurance), field("insurance_id", &Self::insurance_id),
                      field("service_type", &Self::service_type),           field("service_date", &Self::service_date),
                      field("duration_minutes", &Self::duration_minutes),   field("amount", &Self::amount),
                      field("billing_category", &Self::billing_category)};
  }
};

// What an office answered.
struct Quittung {
  std::optional<std::string> anfrage_id;
  std::optional<std::string> antwort_id;
  std::optional<std::string> prozess_id;
  std::optional<std::string> bericht_code;
  std::optional<std::string> bericht_text;
  std::optional<std::string> transport_bericht_code;
  std::optional<std::string> transport_bericht_text;
};

}  // namespace models::kassenanbindung
