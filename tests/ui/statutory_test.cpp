#include <gtest/gtest.h>

#include "db/payer_db.h"
#include "support/envelope.h"
#include "support/screen.h"

namespace {

using base::take;
using support::value;

struct StatutoryPages : testing::Test {
  StatutoryPages() {
    data_dir::init();
    screen.open("dashboard");
    take(db::with_store(&db::payer_db::PayerDb::insert,
                        models::payer::Payer{.name = "Kasse <Nord>", .ik_number = "18"}));
    database.exec(R"(
      INSERT INTO app_config VALUES ('lk_punktwert', '0,0975');
      INSERT INTO service_types (name, category, lk_code) VALUES ('Kleine Körperpflege', 'SGB XI', '1');
      INSERT INTO patients (first_name, last_name, birth_date, insurance_id, insurance_name, care_level, created_at,
        updated_at) VALUES
        ('Änne', 'Adam', '1940-01-01', 'A111111111', 'Kasse <Nord>', '3', '2024-01-01 08:00:00', '2024-01-01 08:00:00'),
        ('Jörg', 'Groß', '1950-01-01', 'B222222222', 'Kasse <Nord>', '3', '2024-01-01 08:00:00', '2024-01-01 08:00:00');
      INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by,
        billing_category, created_at, updated_at)
        SELECT id, iif(id = 1, 'Kleine Körperpflege', 'Betreuung'), '2025-03-31', 30, 'Maria', 'SGB XI', created_at,
          created_at FROM patients)");
  }

  // A button whose work ends with a message, which is read and closed.
  void expect_message(const std::string& button, const std::string& said, const std::string& close, int nth = 1) {
    screen.click(button, nth);
    screen.finish_work();
    EXPECT_TRUE(screen.shows(said)) << said;
    screen.click(close);
  }

  void make_key_pair() {
    screen.open("dta");
    screen.click("Schlüsselverwaltung");
    screen.type("Kostenträger-ID", "1");
    screen.click("Kostenträger laden");
    expect_message("RSA-Schlüsselpaar generieren", "Privater Schlüssel in 'DTA_private_key_payer_1.pem'", "OK");
  }

  void add_office() {
    screen.open("kassenanbindung");
    screen.click("Annahmestellen");
    screen.type("Betriebsnummer", " 87654321 ");
    screen.type("Name", "Nord & Ost");
    screen.type("Verfahrenscodes", " pfl,,Pfu");
    screen.click("Annahmestelle aufnehmen");
  }

  support::Screen screen;
  SQLite::Database database = screen.folder.database();
};

}  // namespace

TEST_F(StatutoryPages, TakeTwoInvoicesIntoTheDropFolder) {
  make_key_pair();
  add_office();
  EXPECT_TRUE(screen.shows("BBNR 87654321 · Verfahren PFL, PFU"));
  screen.choose("Schlüssel:", "Kasse <Nord>");
  screen.click("Kanal anlegen");
  screen.finish_work();
  screen.click("Kanal anlegen", 2);  // the first is the tab
  EXPECT_TRUE(screen.shows("Bitte eine Rechnung wählen."));

  screen.open("billing");
  screen.type("Monat (1-12)", "3");
  screen.type("Jahr", "2025");
  screen.click("SGB XI");
  expect_message("Neue Rechnung erstellen", "2 Rechnung(en) erstellt.", "OK");
  screen.open("settings");
  screen.type("8-stellige Betriebsnummer:", "12345678");
  screen.type("Gläubiger-Identifikationsnummer:", "DE98ZZZ09999999999");
  expect_message("Einstellungen speichern", "darf höchstens 15 Zeichen haben, es sind 18", "OK");
  EXPECT_EQ(value(database, "SELECT value FROM app_settings WHERE key = 'kxm_absender_gikz'"), "DE98ZZZ09999999999");
  screen.type("Gläubiger-Identifikationsnummer:", "");
  expect_message("Einstellungen speichern", "Einstellungen gespeichert", "OK");

  screen.open("kassenanbindung");
  screen.finish_work();
  screen.type("Dateifolgenummer", "001");  // only for the first of them
  const std::string first_invoice = "#1 · INV-2025-03-0001 · Änne Adam · Kasse <Nord>";
  for (const std::string& invoice : {first_invoice, std::string("#2 · INV-2025-03-0002 · Jörg Groß · Kasse <Nord>")}) {
    screen.choose("Rechnung", invoice);
    screen.click("Kanal anlegen", 2);
  }
  screen.click("Kanal anlegen", 2);
  EXPECT_TRUE(screen.shows("Bitte eine Rechnung wählen."));
  screen.choose("Rechnung", first_invoice);
  screen.click("Kanal anlegen", 2);
  EXPECT_TRUE(screen.shows("Kanal #1 an Nord & Ost: noch nicht übermittelt"));
  screen.click("Abbrechen");
  add_office();
  screen.click("Kanal anlegen");
  screen.finish_work();
  screen.click("Kanal anlegen", 2);
  EXPECT_TRUE(screen.shows("Bitte eine Annahmestelle wählen."));
  screen.click("Übersicht");
  screen.finish_work();
  for (const int nth : {1, 2}) expect_message("Übermitteln", "Endzustand: Abgeschlossen", "Close", nth);
  EXPECT_TRUE(screen.shows("Abgeschlossen"));
  EXPECT_FALSE(screen.shows("Angelegt"));
  screen.click("Übermitteln");
  screen.finish_work();
  EXPECT_TRUE(screen.shows("Kanal #1 an Nord & Ost: "));
  screen.click("Abbrechen");
  expect_message("Historie", "7. Im Archiv abgelegt — erfolgreich\n\nDas Programm sendet und empfängt nichts", "Close");

  EXPECT_EQ(support::shell("ls uebermittlung | grep -v archiv | LC_ALL=C sort").output,
            "EPFL0001.AUF\nEPFL0001.dta\nEPFL0002.AUF\nEPFL0002.dta\n");
  const auto billed = [](const std::string& name) {
    return support::open_envelope("uebermittlung/" + name, "DTA_private_key_payer_1.pem").substr(107, 216);
  };
  const std::string first = billed("EPFL0001.dta"), second = billed("EPFL0002.dta");
  EXPECT_EQ(first.substr(0, 27) + first.substr(65, 18), "DSKTEPFL020250300011234567820250331A111111111");
  EXPECT_NE(first.find("SGB XI LK 1 - Erweiterte kleine "), first.npos);
  EXPECT_EQ(second.substr(0, 19) + second.substr(65, 18), "DSKTEPFL0202503000220250331B222222222");
  EXPECT_EQ(second.substr(89, 9),
            value(database, "SELECT printf('%09d', round(amount * 100)) FROM invoice_items WHERE invoice_id = 2"));
}

TEST_F(StatutoryPages, ShowOfAnOfficeWhatIsStored) {
  make_key_pair();
  add_office();
  screen.click("Annahmestelle aufnehmen");  // the fields are empty for the next one
  EXPECT_EQ(value(database, "SELECT count(*) FROM tbl_annahmestelle"), "1");
  screen.choose("Schlüssel:", "Kasse <Nord>");
  make_key_pair();
  screen.click("Schlüssel löschen");
  screen.click("Yes");
  EXPECT_TRUE(screen.shows("Datenbankfehler: FOREIGN KEY"));
  screen.open("kassenanbindung");
  EXPECT_TRUE(screen.shows("Kasse <Nord> (deaktiviert)"));
  screen.choose("Schlüssel:", "kein Schlüssel");
  EXPECT_EQ(value(database, "SELECT dta_key_id FROM tbl_annahmestelle"), "NULL");
  database.exec(R"(
    INSERT INTO payers (name, ik_number, created_at, updated_at) VALUES ('Kasse <Nord>', '19', '', '');
    INSERT INTO dta_keys (payer_id, payer_name, ik_number, public_key_pem, created_at)
      VALUES (2, 'Kasse <Nord>', '19', '', ''))");

  screen.click("aktiv");
  EXPECT_TRUE(screen.shows("Kanal smtp · deaktiviert"));
  database.exec("CREATE TRIGGER no BEFORE UPDATE ON tbl_annahmestelle BEGIN SELECT raise(ABORT, 'nein'); END");
  screen.click("inaktiv");
  EXPECT_TRUE(screen.shows("Aktiv-Umschalten fehlgeschlagen: nein"));
  EXPECT_TRUE(screen.shows("inaktiv"));
  screen.choose("Schlüssel:", "Kasse <Nord> (IK: 19)");
  EXPECT_TRUE(screen.shows("kein Schlüssel"));
  screen.type("Betriebsnummer", "1234567");
  screen.click("Annahmestelle aufnehmen");
  EXPECT_TRUE(screen.shows("Anlegen fehlgeschlagen: Die Betriebsnummer muss 8-stellig"));

  screen.click("Zertifikate");
  screen.click("Ablaufwarnung");
  screen.click("Zertifikat eintragen");
  EXPECT_TRUE(screen.shows("läuft ab"));
  screen.click("Übersicht");
  screen.finish_work();
  EXPECT_TRUE(screen.shows("Senden blockiert — Fertig eingerichtet  Mindestens"));
}

TEST_F(StatutoryPages, ExportAMonthForAnImportedKey) {
  support::shell("openssl genrsa 2048 | openssl rsa -RSAPublicKey_out -out kasse.pem 2>/dev/null");
  screen.open("dta");
  screen.click("Schlüsselverwaltung");
  screen.click("Kostenträger laden");
  EXPECT_TRUE(screen.shows("o #1 Kasse <Nord> (IK: 18)"));
  screen.click("Public Key importieren");
  EXPECT_TRUE(screen.shows("Bitte zuerst einen Kostenträger auswählen."));
  screen.type("Kostenträger-ID", "1");
  screen.click("Kostenträger laden");
  EXPECT_TRUE(screen.shows("Kein aktiver RSA-Schlüssel hinterlegt."));
  screen.type("Kostenträger-ID", "2");  // nobody's key is shown or replaced until it is loaded
  EXPECT_FALSE(screen.shows("Kein aktiver RSA-Schlüssel hinterlegt."));
  screen.click("Schlüssel löschen");
  EXPECT_FALSE(screen.shows("Schlüssel löschen?"));
  screen.type("Kostenträger-ID", "1");
  screen.click("Kostenträger laden");
  screen.click("Public Key importieren");
  screen.choose_file(screen.folder.path() / "kasse.pem");
  EXPECT_TRUE(screen.shows("RSA-Schlüssel von Kasse <Nord> wurde"));
  screen.click("OK");
  EXPECT_TRUE(screen.shows("Typ: RSA-2048 | Aktiv: Ja"));
  screen.click("RSA-Schlüsselpaar generieren");
  EXPECT_TRUE(screen.shows("Importierten Schlüssel ersetzen?"));
  screen.click("Abbrechen");

  screen.click("DTA-Export");
  screen.type("Monat (1-12):", "13");
  screen.click("Prüfen");
  EXPECT_TRUE(screen.shows("Ungültiges Datum."));
  screen.type("Monat (1-12):", "3");
  screen.type("Jahr:", "2025");
  database.exec("UPDATE patients SET insurance_name = 'Süd' WHERE id = 2");
  expect_message("DTA exportieren", "1 Datei(en) erfolgreich exportiert.\n1 Fehler.", "OK");
  screen.click("Exportierte Dateien");
  EXPECT_TRUE(screen.shows("DTA_18_Kasse <Nord>_"));
}
