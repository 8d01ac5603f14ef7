#include <gtest/gtest.h>

#include "base/files.h"
#include "db/all_stores.h"
#include "support/envelope.h"
#include "support/pdf.h"
#include "support/screen.h"
#include "support/stand_in.h"
#include "ui/shell/app_window.h"

using base::take;
using support::shell;

namespace {

// A care service's first month, from an empty folder. All that is stored is typed into the windows.
struct MainRoad : testing::Test {
  MainRoad() {
    unsetenv("KX_AUTO_LOGIN");
    data_dir::init();
    take(db::open_all_stores());
    Gtk::Settings::get_default()->property_gtk_enable_animations() = false;  // or two pages would be seen at once
    // A desktop without a viewer, so that none opens.
    support::stand_in(screen.folder.path() / "xdg-open", "");
  }

  void log_in() {
    ui::app_window::start_app(screen.app, screen.state);
    screen.click("Administrator  (admin)");
    ASSERT_TRUE(screen.until([&] { return screen.shows("Abmelden"); }));
    screen.state.get_window()->set_default_size(1280, 800);
  }

  void enter_the_company() {
    screen.click("Einstellungen");
    fill({{"Name des Pflegedienstes:", "Pflegedienst Sonnenschein"},
          {"Straße:", "Lindenweg"},
          {"Hausnummer:", "4"},
          {"PLZ:", "28195"},
          {"Stadt:", "Bremen"},
          {"IBAN:", "DE02120300000000202051"},
          {"Steuernummer:", "60/123/45678"},
          {"8-stellige Betriebsnummer:", "12345678"}});
    press("Einstellungen speichern", "Einstellungen gespeichert");
  }

  void enter_the_payer() {
    screen.click("Kostenträger");
    screen.click("Neuer Eintrag");
    fill({{"Name:", "Pflegekasse Nord"}, {"IK-Nummer:", "109519005"}});
    screen.click("Gesetzliche Krankenkasse");
    save("109519005");
  }

  void enter_the_patient() {
    screen.click("Patienten/Kunden");
    screen.click("Neuer Eintrag");
    fill({{"Vorname", "Änne"}, {"Nachname", "Adam"}, {"TT", "7"}, {"MM", "3"}, {"JJJJ", "1940"}});
    screen.click("Versicherung");
    fill({{"Versichertennummer", "A123456789"},
          {"Name der Krankenkasse", "Pflegekasse Nord"},
          {"Pflegegrad (1-5)", "3"}});
    save("Adam, Änne");
  }

  // One is billed by its points, 400 × 0.0975 € = 39 €, the other by the minute.
  void enter_two_service_types() {
    screen.click("Leistungskatalog");
    screen.click("Neue Leistungsart");
    fill({{"Name:", "Große Körperpflege"}});
    screen.choose("Kategorie:", "SGB XI");
    screen.choose("Leistungskomplex (§ 89 SGB XI) — optional, für LK-Abrechnung:", "4 – Große Körperpflege (400 Pkt)");
    press("Speichern",
          "1 nicht abgerechnete Leistung(en) ab dem 01.03." + year + " haben jetzt die Kategorie 'SGB XI'.");
    EXPECT_TRUE(screen.shows("LK 4 (400 Pkt)"));
    screen.click("Neue Leistungsart");
    fill({{"Name:", "Betreuung"}});
    screen.choose("Kategorie:", "SGB XI");
    save("Betreuung");

    screen.click("Leistungskomplexe");
    fill({{"Punktwert (€/Punkt, § 89 Rahmenvereinbarung, je Landesvertrag verhandelt):", "0,0975"}});
    save("Gespeichert: 0.0975 €/Punkt.");

    screen.click("Preisliste");
    screen.click("Neuer Preis");
    screen.choose("Leistungsart:", "Betreuung (ID:2)");
    screen.choose("Abrechnungskategorie:", "SGB XI");
    fill({{"Preis pro Minute (€):", "0,83"}, {"Gültig ab (YYYY-MM-DD):", year + "-01-01"}});
    save("0.83€/Min");
  }

  // The nurses begin before the catalogue is filled.
  void record_the_first_service() {
    screen.click("Pflegedokumentation");
    record("01.03." + year, "große körperpflege", "30");
  }
  void record_the_others() {
    screen.click("Pflegedokumentation");
    record("31.03." + year, "Betreuung", "45");
    record("01.04." + year, "Betreuung", "60");
  }
  void record(const std::string& day, const std::string& service, const std::string& minutes) {
    screen.click("Neuer Eintrag");
    screen.choose("Patient", "Änne Adam");
    fill({{"Datum (TT.MM.JJJJ)", day}, {"Art der Leistung", service}, {"Dauer (Minuten)", minutes}});
    press("Speichern", "Der " + day + " liegt mehr als zwei Monate zurück.", "Trotzdem speichern");
    EXPECT_TRUE(screen.shows(day + " - "));
  }

  // 39 € + 45 × 0.83 €, and nothing of April.
  void bill_march() {
    screen.click("Abrechnung");
    fill({{"Monat:", "3"}, {"Jahr:", year}});
    screen.click("SGB XI");
    press("Neue Rechnung erstellen", "1 Rechnung(en) erstellt.");
    ASSERT_TRUE(screen.shows(invoice + " | Änne Adam                 |    76.35 € | geplant"));
  }

  void write_the_e_invoice() {
    screen.click(invoice);
    const std::string file = "E_Rechnung/ZUGFeRD_" + invoice + ".pdf";
    press("E-Rechnung ZUGFeRD (PDF)", file);

    const std::string paper = support::pdf_text(file);
    for (const char* printed : {"Pflegedienst Sonnenschein", "Änne Adam", "39.00", "37.35", "76.35 €"})
      EXPECT_NE(paper.find(printed), paper.npos) << printed << " in\n" << paper;
    for (const auto& [path, expected] :
         {std::pair{"*[local-name()='DuePayableAmount']", "76.35"},
          {"*[local-name()='IBANID']", "DE02120300000000202051"},
          {"*[local-name()='SellerTradeParty']/*[local-name()='Name']", "Pflegedienst Sonnenschein"}})
      EXPECT_EQ(shell(fmt::format(R"sh(qpdf --show-attachment=factur-x.xml {} | xmllint --xpath "string(//{})" -)sh",
                                  file, path))
                    .output,
                expected + std::string("\n"));
  }

  // The office keeps its private key, and hands out the public one.
  void set_up_the_office() {
    shell("openssl genrsa 2048 | tee geheim.pem | openssl rsa -RSAPublicKey_out -out kasse.pem 2>/dev/null");
    screen.click("DTA-Schnittstelle");
    screen.click("Schlüsselverwaltung");
    fill({{"Kostenträger:", "1"}});
    screen.click("Kostenträger laden");
    screen.click("Public Key importieren");
    screen.choose_file(screen.folder.path() / "kasse.pem");
    screen.click("OK");

    screen.click("Kassenanbindung");
    screen.click("Zertifikate");
    fill({{"Bezeichnung", "Betriebszertifikat"}});
    screen.click("Zertifikat eintragen");
    screen.click("Annahmestellen");
    fill({{"Betriebsnummer", "87654321"}, {"Name", "Annahmestelle Nord"}, {"Verfahrenscodes", "PFL"}});
    screen.click("Annahmestelle aufnehmen");
    screen.choose("Schlüssel:", "Pflegekasse Nord");
  }

  void transmit() {
    screen.click("Kanal anlegen");
    screen.finish_work();
    screen.choose("Rechnung", "#1 · " + invoice + " · Änne Adam · Pflegekasse Nord");
    screen.click("Kanal anlegen", 2);  // the first is the tab
    screen.click("Übersicht");
    screen.finish_work();
    EXPECT_FALSE(screen.shows("Senden blockiert"));
    press("Übermitteln", "Endzustand: Abgeschlossen", "Close");

    const std::string received = support::open_envelope("uebermittlung/EPFL0001.dta", "geheim.pem");
    for (const std::string& sent : std::vector<std::string>{"12345678", year + "0301A123456789", "000003900",
                                                            year + "0331A123456789", "000003735"})
      EXPECT_NE(received.find(sent), received.npos) << sent << " in\n" << received;
    EXPECT_EQ(received.find(year + "0401A123456789"), received.npos);
  }

  void book_the_payment() {
    screen.click("Abrechnung");
    screen.click(invoice);
    press("Als gesendet markieren", "Rechnung als 'gesendet' markiert.");
    screen.click("Als bezahlt markieren");
    press("Markieren", "Rechnung als 'bezahlt' markiert.");
    screen.click("Budget-Überwachung");
    screen.choose("Jahr:", year);
    screen.finish_work();
    EXPECT_TRUE(screen.shows("Verbraucht: 76.35 €"));
  }

  // 30 × 0.83 €, on an invoice of its own. The tax adviser gets each service once.
  void bill_a_late_service() {
    screen.click("Pflegedokumentation");
    record("15.03." + year, "Betreuung", "30");
    screen.click("Abrechnung");
    press("Neue Rechnung erstellen", "1 Rechnung(en) erstellt.");
    EXPECT_TRUE(screen.shows("-03-0002 | Änne Adam                 |    24.90 € | geplant"));
    press("Neue Rechnung erstellen", "Alle Leistungen der Kategorie 'SGB XI' in diesem Monat sind abgerechnet.");
    press("DATEV-Export (Steuerberater)", "Buchungsstapel für den Steuerberater");
    EXPECT_EQ(shell("unzip -p DATEV_Export/*.zip EXTF_Buchungsstapel.csv | grep -o '^[0-9]*,[0-9]*' | sort").output,
              "24,90\n76,35\n");
  }

  void back_up() {
    screen.click("Datensicherung");
    screen.click("Backup erstellen");
    screen.finish_work();
    ASSERT_TRUE(screen.shows("Backup erfolgreich: "));

    // The file alone, as on the day that the computer is gone.
    ASSERT_EQ(shell("cp backups/*.db gerettet.db").code, 0);
    SQLite::Database rescued("gerettet.db", SQLite::OPEN_READWRITE);
    EXPECT_EQ(
        support::value(rescued, "SELECT printf('%s %.2f %s', invoice_number, total_amount, status) FROM invoices"),
        invoice + " 76.35 bezahlt");
    EXPECT_EQ(support::value(rescued, "SELECT printf('%.2f', sum(used_amount)) FROM budgets"), "76.35");
  }

  void fill(const std::vector<std::pair<std::string, std::string>>& fields) {
    for (const auto& [field, text] : fields) screen.type(field, text);
  }
  void save(const std::string& listed) {
    screen.click("Speichern");
    ASSERT_EQ(screen.windows().size(), 1) << "the form stays open";
    EXPECT_TRUE(screen.shows(listed)) << listed;
  }
  void press(const std::string& button, const std::string& answer, const std::string& close = "OK") {
    screen.click(button);
    screen.finish_work();
    EXPECT_TRUE(screen.shows(answer)) << answer;
    screen.click(close);
  }

  support::Screen screen;
  // The budgets' page offers only the years around this one; the last is wholly past on any day.
  const std::string year = std::to_string(static_cast<int>(base::dates::today().year()) - 1);
  const std::string invoice = "INV-" + year + "-03-0001";
};

}  // namespace

TEST_F(MainRoad, LeadsFromAnEmptyFolderToTheBackupOfAPaidInvoice) {
  ASSERT_NO_FATAL_FAILURE(log_in());
  ASSERT_NO_FATAL_FAILURE(enter_the_company());
  ASSERT_NO_FATAL_FAILURE(enter_the_payer());
  ASSERT_NO_FATAL_FAILURE(enter_the_patient());
  ASSERT_NO_FATAL_FAILURE(record_the_first_service());
  ASSERT_NO_FATAL_FAILURE(enter_two_service_types());
  ASSERT_NO_FATAL_FAILURE(record_the_others());
  ASSERT_NO_FATAL_FAILURE(bill_march());
  ASSERT_NO_FATAL_FAILURE(write_the_e_invoice());
  ASSERT_NO_FATAL_FAILURE(set_up_the_office());
  ASSERT_NO_FATAL_FAILURE(transmit());
  ASSERT_NO_FATAL_FAILURE(book_the_payment());
  ASSERT_NO_FATAL_FAILURE(bill_a_late_service());
  ASSERT_NO_FATAL_FAILURE(back_up());
}
