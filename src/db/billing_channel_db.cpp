#include "db/billing_channel_db.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "db/dta_keys_db.h"
#include "db/payer_db.h"
#include "models/billing_category.h"
#include "models/invoice.h"
#include "models/stammdaten.h"

namespace db::billing_channel_db {
namespace {

using models::billing_category::BillingCategory;
using models::billing_category::from_str;
using models::invoice::as_str;
using models::invoice::InvoiceStatus;

constexpr char schema[] = R"(
CREATE TABLE IF NOT EXISTS tbl_verfahren (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    code TEXT NOT NULL UNIQUE,
    version INTEGER NOT NULL DEFAULT 0,
    bezeichnung TEXT NOT NULL DEFAULT '',
    aktiv INTEGER NOT NULL DEFAULT 1,
    erstellt_am TEXT NOT NULL,
    aktualisiert_am TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS tbl_annahmestelle (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    betriebsnummer TEXT NOT NULL,
    name TEXT NOT NULL,
    verfahrenscodes TEXT NOT NULL DEFAULT '',
    empfaenger_email TEXT NOT NULL DEFAULT '',
    kanal TEXT NOT NULL DEFAULT 'smtp',
    alternativ_kanal TEXT,
    dta_key_id INTEGER,
    aktiv INTEGER NOT NULL DEFAULT 1,
    erstellt_am TEXT NOT NULL,
    aktualisiert_am TEXT NOT NULL,
    FOREIGN KEY (dta_key_id) REFERENCES dta_keys(id)
);
CREATE TABLE IF NOT EXISTS tbl_certificate (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bezeichnung TEXT NOT NULL,
    zustand TEXT NOT NULL DEFAULT 'unbekannt',
    gueltig_bis TEXT,
    ablauf_warnung INTEGER NOT NULL DEFAULT 0,
    notiz TEXT,
    erstellt_am TEXT NOT NULL,
    aktualisiert_am TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS tbl_invoice_channel (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    rechnung_id INTEGER NOT NULL,
    annahmestelle_id INTEGER NOT NULL,
    zustand TEXT NOT NULL DEFAULT 'angelegt',
    transport_ergebnis TEXT NOT NULL DEFAULT 'erfolgreich',
    inhalt_ergebnis TEXT NOT NULL DEFAULT 'erfolgreich',
    kanal_code TEXT NOT NULL,
    alternativ_kanal_code TEXT,
    versuche INTEGER NOT NULL DEFAULT 0,
    letzte_fehler TEXT,
    anfrage_id TEXT,
    antwort_id TEXT,
    prozess_id TEXT,
    bericht_code TEXT,
    bericht_text TEXT,
    transport_bericht_code TEXT,
    transport_bericht_text TEXT,
    dta_key_id INTEGER,
    zertifikat_id INTEGER,
    datei_folge_nr TEXT,
    dtnr TEXT,
    auftragssatz_pfad TEXT,
    archiv_pfad TEXT,
    unterschrift_algo TEXT,
    komprimierung TEXT,
    gesendet_am TEXT,
    quittung_am TEXT,
    archiviert_am TEXT,
    ablauf_warnung INTEGER NOT NULL DEFAULT 0,
    FOREIGN KEY (rechnung_id) REFERENCES invoices(id),
    FOREIGN KEY (annahmestelle_id) REFERENCES tbl_annahmestelle(id),
    FOREIGN KEY (dta_key_id) REFERENCES dta_keys(id),
    FOREIGN KEY (zertifikat_id) REFERENCES tbl_certificate(id)
);
CREATE INDEX IF NOT EXISTS idx_channel_rechnung ON tbl_invoice_channel (rechnung_id);
CREATE TABLE IF NOT EXISTS tbl_invoice_action (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kanal_id INTEGER NOT NULL,
    aktion TEXT NOT NULL,
    ergebnis TEXT NOT NULL,
    zeitpunkt TEXT NOT NULL,
    detail TEXT,
    FOREIGN KEY (kanal_id) REFERENCES tbl_invoice_channel(id)
);
CREATE INDEX IF NOT EXISTS idx_action_kanal ON tbl_invoice_action (kanal_id, id);
CREATE TABLE IF NOT EXISTS tbl_member_feedback (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    ik_absender TEXT NOT NULL,
    kassen_betriebsnummer TEXT NOT NULL,
    versichertennummer TEXT NOT NULL,
    personen_nummer TEXT,
    name TEXT,
    vorname TEXT,
    geburtsdatum TEXT,
    pruef_ergebnis TEXT NOT NULL,
    quelle_datei TEXT NOT NULL,
    empfangen_am TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_feedback_vsnr ON tbl_member_feedback (versichertennummer);
)";

// The times in these tables may have been stored with a "T" and a fraction, and are brought into the common form.
std::string zeit(const std::string& column) {
  return fmt::format("replace(iif(substr({0}, 20, 1) = '.', substr({0}, 1, 19), {0}), 'T', ' ')", column);
}

// A record's columns, to be selected. Those named "…_am" hold times.
template <class Record>
std::string spalten() {
  std::vector<std::string> columns = columns_of<Record>();
  for (std::string& column : columns) {
    if (column.ends_with("_am"))
      column = zeit(column) + " AS " + column;
    else if (column == "version")
      column = "version & 255 AS version";
  }
  return base::text::join(columns, ", ");
}

}  // namespace

Result<KassenanbindungDb> KassenanbindungDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    KassenanbindungDb store(take(open_connection(file)));
    SQLite::Database& connection = *store.connection_;
    connection.exec(schema);
    dta_keys_db::create_table(connection);
    add_missing_column(connection, "tbl_annahmestelle", "alternativ_kanal TEXT");
    add_missing_column(connection, "tbl_annahmestelle", "dta_key_id INTEGER");
    add_missing_column(connection, "tbl_invoice_channel", "alternativ_kanal_code TEXT");
    return store;
  });
}

void KassenanbindungDb::seed_verfahren() {
  const auto seed = [&](const char* code, const char* bezeichnung) {
    static_cast<void>(attempt([&] {
      // Even an INSERT that is refused would first wait for whoever writes.
      if (query(*connection_, "SELECT 1 FROM tbl_verfahren WHERE code = ?1", code).executeStep()) return;
      execute(*connection_,
              "INSERT INTO tbl_verfahren (code, version, bezeichnung, aktiv, erstellt_am, aktualisiert_am) "
              "VALUES (?1, 0, ?2, 1, ?3, ?3)",
              code, bezeichnung, base::dates::now());
    }));
  };
  seed("PFL", "Pflege-Leistungen (§ 105 SGB XI)");
  seed("PFU", "Pflege-Verfahren PFU (§ 105 SGB XI)");
}

Result<std::vector<VerfahrenEintrag>> KassenanbindungDb::verfahren_alle() const {
  return attempt([&] {
    return read_all<VerfahrenEintrag>(
        query(*connection_, "SELECT " + spalten<VerfahrenEintrag>() + " FROM tbl_verfahren ORDER BY code"));
  });
}

Result<std::vector<AnnahmestelleEintrag>> KassenanbindungDb::annahmestelle_alle() const {
  return attempt([&] {
    SQLite::Statement rows = query(*connection_, "SELECT verfahrenscodes, " + spalten<AnnahmestelleEintrag>() +
                                                     " FROM tbl_annahmestelle ORDER BY name, id");
    const Reader<AnnahmestelleEintrag> reader(rows);
    std::vector<AnnahmestelleEintrag> stellen;
    while (rows.executeStep()) {
      AnnahmestelleEintrag& stelle = stellen.emplace_back(reader.read());
      stelle.verfahrenscodes = base::text::split(value_at<std::string>(rows, 0), ',');
      std::erase(stelle.verfahrenscodes, "");
    }
    return stellen;
  });
}

Result<std::int64_t> KassenanbindungDb::annahmestelle_einfuegen(const AnnahmestelleEintrag& stelle) {
  return attempt([&] {
    take(models::stammdaten::betriebsnummer_validieren(stelle.betriebsnummer));
    execute(*connection_,
            "INSERT INTO tbl_annahmestelle (betriebsnummer, name, verfahrenscodes, empfaenger_email, kanal, "
            "alternativ_kanal, dta_key_id, aktiv, erstellt_am, aktualisiert_am) "
            "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?9)",
            stelle.betriebsnummer, stelle.name, base::text::join(stelle.verfahrenscodes, ","), stelle.empfaenger_email,
            stelle.kanal, stelle.alternativ_kanal, stelle.dta_key_id, stelle.aktiv, base::dates::now());
    return connection_->getLastInsertRowid();
  });
}

Result<> KassenanbindungDb::annahmestelle_aktiv_setzen(std::int64_t id, bool aktiv) {
  return attempt([&] {
    execute(*connection_, "UPDATE tbl_annahmestelle SET aktiv = ?1, aktualisiert_am = ?2 WHERE id = ?3", aktiv,
            base::dates::now(), id);
  });
}

Result<> KassenanbindungDb::annahmestelle_schluessel_setzen(std::int64_t id, std::optional<std::int64_t> dta_key_id) {
  return attempt([&] {
    execute(*connection_, "UPDATE tbl_annahmestelle SET dta_key_id = ?1, aktualisiert_am = ?2 WHERE id = ?3",
            dta_key_id, base::dates::now(), id);
  });
}

Result<std::vector<ZertifikatEintrag>> KassenanbindungDb::zertifikat_alle() const {
  return attempt([&] {
    return read_all<ZertifikatEintrag>(
        query(*connection_, "SELECT " + spalten<ZertifikatEintrag>() + " FROM tbl_certificate ORDER BY id"));
  });
}

Result<std::int64_t> KassenanbindungDb::zertifikat_einfuegen(ZertifikatEintrag zertifikat) {
  return attempt([&] {
    zertifikat.erstellt_am = zertifikat.aktualisiert_am = base::dates::now();
    execute_with(*connection_, insert_into("tbl_certificate", columns_of<ZertifikatEintrag>({"id"})), zertifikat);
    return connection_->getLastInsertRowid();
  });
}

Result<bool> KassenanbindungDb::senden_moeglich() const {
  return attempt([&] {
    const std::string bereit = base::enums::row_of(Zertifikatszustand::fertig_konfiguriert).code;
    return std::ranges::any_of(take(zertifikat_alle()), [&](const ZertifikatEintrag& zertifikat) {
      return zertifikat.zustand == bereit && !zertifikat.ablauf_warnung && !zertifikat.abgelaufen(base::dates::today());
    });
  });
}

Result<std::optional<Rechnungskanal>> KassenanbindungDb::kanal(std::int64_t id) const {
  return attempt([&] {
    return read_first<Rechnungskanal>(
        query(*connection_, "SELECT " + spalten<Rechnungskanal>() + " FROM tbl_invoice_channel WHERE id = ?1", id));
  });
}

Result<std::vector<Kanalzeile>> KassenanbindungDb::kanale_alle() const {
  return attempt([&] {
    return read_all<Kanalzeile>(query(*connection_, R"(
        SELECT k.id, rechnung_id, ifnull(a.name, 'unbekannt') AS annahmestelle, zustand, kanal_code, versuche,
               letzte_fehler, dtnr
        FROM tbl_invoice_channel k LEFT JOIN tbl_annahmestelle a ON a.id = k.annahmestelle_id ORDER BY k.id)"));
  });
}

Result<std::vector<Versand>> KassenanbindungDb::kanale_der_rechnung(std::int64_t rechnung_id) const {
  return attempt([&] {
    return read_all<Versand>(query(*connection_,
                                   fmt::format(R"(
        SELECT k.id AS kanal_id, ifnull(a.name, 'unbekannt') AS annahmestelle, max({}) AS zuletzt_am
        FROM tbl_invoice_channel k LEFT JOIN tbl_annahmestelle a ON a.id = k.annahmestelle_id
        LEFT JOIN tbl_invoice_action s ON s.kanal_id = k.id AND s.ergebnis = ?2 AND s.aktion IN (?3, ?4, ?5)
        WHERE rechnung_id = ?1 GROUP BY k.id ORDER BY k.id)",
                                               zeit("s.zeitpunkt")),
                                   rechnung_id, Ergebnis::erfolgreich, Aktion::verpackt, Aktion::gesendet,
                                   Aktion::erneut_gesendet));
  });
}

Result<std::int64_t> KassenanbindungDb::kanal_anlegen(std::int64_t rechnung_id, std::int64_t annahmestelle_id,
                                                      const std::string& kanal_code,
                                                      const std::optional<std::string>& datei_folge_nr,
                                                      const std::optional<std::string>& dtnr) {
  return attempt([&] {
    take(rechnung_pruefen(rechnung_id));
    execute(
        *connection_,
        "INSERT INTO tbl_invoice_channel (rechnung_id, annahmestelle_id, zustand, kanal_code, datei_folge_nr, dtnr) "
        "VALUES (?1, ?2, 'angelegt', ?3, ?4, ?5)",
        rechnung_id, annahmestelle_id, kanal_code, datei_folge_nr, dtnr);
    return connection_->getLastInsertRowid();
  });
}

Result<> KassenanbindungDb::rechnung_pruefen(std::int64_t rechnung_id) const {
  return attempt([&] {
    const auto payers = take(take(payer_db::PayerDb::open(connection_->getFilename())).get_all());
    SQLite::Statement row =
        query(*connection_,
              fmt::format("SELECT i.status, i.category, {}, ifnull({}, ''), ifnull(p.insurance_company_id, '') "
                          "FROM invoices i LEFT JOIN patients p ON p.id = i.patient_id WHERE i.id = ?1",
                          trimmed("i.patient_insurance"), trimmed("p.insurance_name")),
              rechnung_id);
    if (!row.executeStep()) return;
    const auto status = value_at<std::string>(row, 0), on_invoice = value_at<std::string>(row, 2),
               insurer = value_at<std::string>(row, 3), ik = value_at<std::string>(row, 4);
    const auto refuse = [](const char* reason) { throw base::Failure({reason}); };
    if (status == as_str(InvoiceStatus::Storniert)) refuse("die Rechnung ist storniert");
    if (status == as_str(InvoiceStatus::Bezahlt)) refuse("die Rechnung ist schon bezahlt");
    if (from_str(value_at<std::string>(row, 1)) == BillingCategory::Privat)
      refuse("die Rechnung enthält private Leistungen, die keine Kasse übernimmt");
    // The patient may have moved to another insurer since, whose IK says nothing about this invoice.
    const bool same = on_invoice.empty() || base::text::same_letters(on_invoice, insurer);
    if (models::payer::pays_alone(same ? insurer : on_invoice))
      refuse("der Patient ist Selbstzahler und bekommt seine Rechnung selbst");
    const auto* payer = same ? payer_of(payers, ik, insurer) : payer_with(payers, "", on_invoice);
    if (payer && pays_the_patient(*payer))
      refuse("der Patient ist privat versichert und bekommt seine Rechnung selbst");
  });
}

Result<std::string> KassenanbindungDb::naechste_folgenummer() const {
  return attempt([&] {
    constexpr unsigned letzte = 999;
    SQLite::Statement rows = query(*connection_, "SELECT datei_folge_nr FROM tbl_invoice_channel ORDER BY id DESC");
    unsigned hoechste = 0;
    while (rows.executeStep()) {
      const unsigned nummer = base::numbers::parse<unsigned>(rows.getColumn(0).getString()).value_or(0);
      // Only this round counts, or every channel after the 999th would be 001.
      if (nummer == letzte) break;
      if (nummer < letzte) hoechste = std::max(hoechste, nummer);
    }
    return fmt::format("{:03}", hoechste + 1);
  });
}

Result<std::vector<Rechnungszeile>> KassenanbindungDb::rechnungszeilen(std::int64_t rechnung_id) const {
  return attempt([&] {
    return read_all<Rechnungszeile>(query(*connection_, R"(
        SELECT i.invoice_number, i.patient_name, i.patient_insurance, ifnull(p.insurance_id, '') AS insurance_id,
               it.service_type, it.service_date, it.duration_minutes, it.amount, it.billing_category
        FROM invoices i JOIN invoice_items it ON it.invoice_id = i.id LEFT JOIN patients p ON p.id = i.patient_id
        WHERE i.id = ?1 ORDER BY it.id)",
                                          rechnung_id));
  });
}

Result<> KassenanbindungDb::aktion_aufzeichnen(std::int64_t kanal_id, Aktion aktion, Ergebnis ergebnis,
                                               const std::optional<std::string>& detail) {
  return attempt([&] {
    using enum Aktion;
    const auto jetzt = base::dates::now();
    const bool gelungen = ergebnis == Ergebnis::erfolgreich;
    const auto setze = [&](const char* zuweisung, const auto& wert) {
      execute(*connection_, fmt::format("UPDATE tbl_invoice_channel SET {} WHERE id = ?2", zuweisung), wert, kanal_id);
    };

    Transaction together(*connection_);
    execute(
        *connection_,
        "INSERT INTO tbl_invoice_action (kanal_id, aktion, ergebnis, zeitpunkt, detail) VALUES (?1, ?2, ?3, ?4, ?5)",
        kanal_id, aktion, ergebnis, jetzt, detail);
    if (aktion == gesendet || aktion == erneut_gesendet || aktion == server_angenommen) {
      setze("transport_ergebnis = ?1", ergebnis);
      if (ergebnis == Ergebnis::fehl_geschlagen) setze("versuche = versuche + ?1", 1);
      if (gelungen) setze("gesendet_am = ifnull(gesendet_am, ?1)", jetzt);
    }
    if (aktion == quittung_empfangen || aktion == nutzdaten_bestaetigt) setze("inhalt_ergebnis = ?1", ergebnis);
    if (aktion == quittung_empfangen && gelungen) setze("quittung_am = ?1", jetzt);
    if (aktion == archiviert && gelungen) setze("archiviert_am = ?1", jetzt);
    if (aktion == technischer_fehler) setze("letzte_fehler = ?1", detail);
    setze("zustand = ?1", uebersichtszustand(take(historie_lesen(kanal_id)), take(kanal(kanal_id)).value().versuche));
    together.commit();
  });
}

Result<> KassenanbindungDb::quittung_vermerken(std::int64_t kanal_id, const Quittung& quittung) {
  return attempt([&] {
    execute(*connection_,
            "UPDATE tbl_invoice_channel SET anfrage_id = ?1, antwort_id = ?2, prozess_id = ?3, bericht_code = ?4, "
            "bericht_text = ?5, transport_bericht_code = ?6, transport_bericht_text = ?7 WHERE id = ?8",
            quittung.anfrage_id, quittung.antwort_id, quittung.prozess_id, quittung.bericht_code, quittung.bericht_text,
            quittung.transport_bericht_code, quittung.transport_bericht_text, kanal_id);
  });
}

Result<std::vector<RueckmeldeEintrag>> KassenanbindungDb::historie_lesen(std::int64_t kanal_id) const {
  return attempt([&] {
    SQLite::Statement rows = query(
        *connection_, "SELECT aktion, ergebnis FROM tbl_invoice_action WHERE kanal_id = ?1 ORDER BY id", kanal_id);
    std::vector<RueckmeldeEintrag> historie;
    while (rows.executeStep()) {
      const auto aktion = readable_value_at<Aktion>(rows, 0);
      const auto ergebnis = readable_value_at<Ergebnis>(rows, 1);
      if (aktion && ergebnis) historie.push_back({*ergebnis, *aktion});
    }
    return historie;
  });
}

Result<bool> KassenanbindungDb::archiviert_unter(std::int64_t kanal_id, const std::string& pfad) const {
  return attempt([&] {
    return query(*connection_, "SELECT 1 FROM tbl_invoice_action WHERE kanal_id = ?1 AND aktion = ?2 AND detail = ?3",
                 kanal_id, Aktion::archiviert, pfad)
        .executeStep();
  });
}

Result<> KassenanbindungDb::ungestoert(const std::function<void()>& arbeit) {
  return attempt([&] {
    const Transaction allein(*connection_);
    arbeit();
  });
}

Result<Kanalzustand> KassenanbindungDb::zustand_abgeleitet(std::int64_t kanal_id) const {
  return historie_lesen(kanal_id).map(ableiten);
}

}  // namespace db::billing_channel_db
