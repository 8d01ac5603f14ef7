#include <gtest/gtest.h>

#include "support/invoices.h"
#include "support/screen.h"

namespace {

struct BillingPages : testing::Test {
  support::Screen screen;
  support::Tables tables{screen.folder};
  const std::int64_t joerg = tables.add(support::patient("Groß <b> & Söhne von Überall", "Jörg"));
  const std::string year = std::to_string(static_cast<int>(base::dates::today().year()));

  void turn_to(const std::string& month) { turn_to(month, year); }
  void turn_to(const std::string& month, const std::string& of_year) {
    screen.open("billing");
    screen.type("Monat (1-12)", month);
    screen.type("Jahr", of_year);
  }
  // Budgets are read beside the main loop.
  bool comes_to_show(const std::string& text) {
    screen.finish_work();
    return screen.shows(text);
  }
  // Presses the button, and closes the message that must follow.
  testing::AssertionResult answers(const std::string& button, const std::string& message) {
    screen.click(button);
    const bool said = comes_to_show(message);
    screen.click("OK");
    return said ? testing::AssertionSuccess() : testing::AssertionFailure() << "not said: " << message;
  }
};

}  // namespace

TEST_F(BillingPages, TakeAMonthFromItsServicesToTheBudget) {
  const std::string last_year = std::to_string(std::stoi(year) - 1);
  tables.add_service(joerg, last_year + "-03-31", "Injektion", 10, "SGB V", "Unassigned");
  turn_to("3", last_year);
  EXPECT_TRUE(answers("Neue Rechnung erstellen",
                      "1 Rechnung(en) erstellt.\n\nPrüfungshinweise:\n\n[Qualifikation] 1 Leistung(en)"));
  EXPECT_TRUE(screen.shows("-03-0001 | Jörg Groß <b> & Söhne von |    12.00 € | geplant"));
  EXPECT_TRUE(answers("Als gesendet markieren", "Bitte zuerst eine Rechnung aus der Liste anklicken."));

  screen.click("-03-0001");
  EXPECT_TRUE(answers("Als bezahlt markieren", "Ungültiger Statuswechsel: 'geplant' → 'bezahlt'."));
  EXPECT_TRUE(answers("Als gesendet markieren", "Rechnung als 'gesendet' markiert."));
  screen.click("Als bezahlt markieren");
  EXPECT_TRUE(screen.shows("-03-0001 als bezahlt markieren?"));
  EXPECT_TRUE(screen.shows("Jörg Groß <b> & Söhne von Überall, 12.00 €\n\nDas lässt sich nicht zurücknehmen."));
  screen.click("Abbrechen");
  EXPECT_TRUE(screen.shows("12.00 € | gesendet"));
  screen.click("Als bezahlt markieren");
  EXPECT_TRUE(answers("Markieren", "Rechnung als 'bezahlt' markiert."));
  EXPECT_TRUE(screen.shows("12.00 € | bezahlt"));
  tables.add(support::patient("Groß <b> & Söhne von Überall", "Jörg"));
  screen.click("↻");
  EXPECT_TRUE(screen.shows("-03-0001 | Jörg Groß <b> & Söhne von (#1) |"));

  screen.open("budget");
  screen.choose("Jahr:", last_year);
  EXPECT_TRUE(comes_to_show("12.00 € / 0.00 €"));
  screen.click("Verlauf");
  EXPECT_TRUE(screen.shows(" │   -12.00€ │ Rechnung erstellt              │ invoice"));
}

TEST_F(BillingPages, AskAtAPriceThatNobodyEnteredAndNeverGuessTheMonth) {
  for (const double amount : {100.0, 50.5, 20.0}) tables.add_invoice(joerg, year + "-03", "SGB V", {amount});
  tables.run("UPDATE invoices SET status = 'storniert' WHERE id = 3");
  for (const char* no_month : {"13", "März"}) {
    turn_to(no_month);
    EXPECT_TRUE(answers("Neue Rechnung erstellen", "Ungültiges Datum."));
  }

  turn_to("3");
  screen.click("Neue Rechnung erstellen");
  EXPECT_TRUE(comes_to_show("'Grundpflege': Im Katalog steht kein Preis. Berechnet werden 0.50 €/Min."));
  screen.click("Abbrechen");
  screen.finish_work();
  EXPECT_TRUE(screen.shows("3 Rechnungen, Gesamt: 150.50 € (ohne stornierte)"));
  screen.click("Neue Rechnung erstellen");
  screen.finish_work();
  EXPECT_TRUE(answers("Abrechnen", "1 Rechnung(en) erstellt."));
  EXPECT_TRUE(screen.shows("4 Rechnungen, Gesamt: 165.50 €"));
  EXPECT_TRUE(answers("Neue Rechnung erstellen", "Alle Leistungen der Kategorie 'SGB V' in diesem Monat sind"));
  screen.click("SGB XI");
  EXPECT_TRUE(screen.shows("Keine Rechnungen in dieser Kategorie für den ausgewählten Zeitraum."));
}

TEST_F(BillingPages, AskFirstWhileTheMonthGoesOn) {
  tables.add_service(joerg, base::dates::format(base::dates::today()), "Injektion", 10, "SGB V");
  screen.open("billing");
  screen.click("Neue Rechnung erstellen");
  EXPECT_TRUE(comes_to_show("So abrechnen?"));
  EXPECT_TRUE(screen.shows("ist noch nicht zu Ende.\nRechnungen lassen sich nicht zurücknehmen."));
  screen.click("Abrechnen");
  EXPECT_TRUE(comes_to_show("1 Rechnung(en) erstellt."));
}

TEST_F(BillingPages, SayWhatCouldNotBeBookedOrRead) {
  tables.add_invoice(joerg, year + "-03", "SGB V", {30});
  tables.run(R"(UPDATE invoices SET status = 'gesendet';
    CREATE TRIGGER full BEFORE INSERT ON budgets BEGIN SELECT raise(ABORT, 'voll'); END)");
  turn_to("3");
  screen.click("↻");
  screen.click("-03-0001");
  screen.click("Als bezahlt markieren");
  EXPECT_TRUE(answers("Markieren", "Das Budget wurde nicht belastet: Budget-Abzug fehlgeschlagen: voll"));
  tables.run("UPDATE invoices SET total_amount = 'viel'");
  screen.click("↻");
  EXPECT_TRUE(screen.shows("Fehler beim Laden der Rechnungen: "));
}

TEST_F(BillingPages, WatchABudgetFromItsLimitToItsAlert) {
  tables.add_invoice(joerg, year + "-03", "SGB XI §42", {1400});
  tables.run("UPDATE invoices SET status = 'bezahlt'");
  screen.open("budget");
  EXPECT_TRUE(comes_to_show("Keine Budgets vorhanden."));
  EXPECT_TRUE(answers("Neu berechnen", "1 Budgets aus Rechnungen aktualisiert."));

  screen.click("Limit");
  screen.type("Limit-Betrag (€)", "inf");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("'inf' ist kein Betrag."));
  screen.type("Limit-Betrag (€)", "1500,50");
  screen.click("Speichern");
  screen.click("§39/§42");
  EXPECT_TRUE(comes_to_show("1 Budgets  |  1 Gesund  0 Warnung  0 Kritisch  0 Erschöpft  |  Budgetiert: 1500.50 €"));
  screen.click("Limit");
  EXPECT_EQ(screen.typed("Limit-Betrag (€)"), "1500.50");
  screen.click("Abbrechen");

  tables.run("UPDATE budgets SET used_amount = 1400");
  EXPECT_TRUE(answers("Alarme generieren", "1 neue Benachrichtigungen generiert."));
  EXPECT_TRUE(comes_to_show("[CRT]"));
  EXPECT_TRUE(comes_to_show("ist kritisch (93.3% verbraucht)"));
  screen.click("Bestätigen");
  EXPECT_TRUE(comes_to_show("Alle Benachrichtigungen bestätigt."));
  screen.click("Prognose");
  EXPECT_TRUE(screen.shows("✓ SGB XI §39/§42"));
  screen.click("Schließen");
  screen.choose("Jahr:", std::to_string(std::stoi(year) - 1));
  EXPECT_TRUE(comes_to_show("Keine Budgets vorhanden."));
}

TEST_F(BillingPages, ANewYearsLimitReplacesNoOldOne) {
  const std::string last_year = std::to_string(std::stoi(year) - 1);
  for (const char* table : {"budget_limits", "budgets"})
    tables.run(
        fmt::format("INSERT INTO {} (patient_id, billing_category, period_start, period_end, limit_amount, {}) "
                    "VALUES (1, 'SGB XI', '{}-01-01', '{}-12-31', 900, {})",
                    table, table == std::string("budgets") ? "last_updated" : "notes, created_at, updated_at",
                    last_year, last_year, table == std::string("budgets") ? "''" : "'alt', '', ''"));
  screen.open("budget");
  screen.choose("Jahr:", last_year);
  ASSERT_TRUE(comes_to_show("0.00 € / 900.00 €"));
  screen.click("Limit");
  EXPECT_EQ(screen.typed("Limit-Betrag (€)"), "");
  screen.type("Limit-Betrag (€)", "950");
  screen.click("Speichern");
  EXPECT_TRUE(
      comes_to_show("Limit für " + year + " gespeichert: Jörg Groß <b> & Söhne von Überall, SGB XI, 950.00 €."));
  // Now there is a limit for this year, and the row is about its own.
  screen.click("Limit");
  EXPECT_EQ(screen.typed("Limit-Betrag (€)"), "900.00");
  EXPECT_EQ(screen.typed("Notiz (optional)"), "alt");
  screen.click("Speichern");
  EXPECT_EQ(tables.rows("SELECT limit_amount, notes FROM budget_limits"), "900.0|alt\n950.0|");

  screen.click("Limit");
  tables.run("UPDATE budget_limits SET limit_amount = 990 WHERE notes = 'alt'");  // in another window
  screen.type("Notiz (optional)", "neu");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("inzwischen anderswo geändert"));
  EXPECT_EQ(tables.rows("SELECT limit_amount, notes FROM budget_limits"), "990.0|alt\n950.0|");
}

TEST_F(BillingPages, SetALimitForTheCategoryOfTheRowAndLeaveItInItsPlace) {
  tables.add(support::patient("Adam", "Änne"));
  tables.run(
      fmt::format("INSERT INTO budgets (patient_id, billing_category, period_start, period_end, last_updated) "
                  "VALUES (1, 'SGB XI §37.3', '{0}-01-01', '{0}-12-31', ''), "
                  "(2, 'SGB XI', '{0}-01-01', '{0}-12-31', '2020-01-01 08:00:00')",
                  year));
  screen.open("budget");
  ASSERT_TRUE(comes_to_show("SGB XI §37.3"));
  screen.click("Limit", 2);
  screen.type("Limit-Betrag (€)", "90");
  screen.click("Speichern");
  EXPECT_EQ(tables.rows("SELECT billing_category, limit_amount FROM budget_limits"), "SGB XI §37.3|90.0");
  ASSERT_TRUE(comes_to_show("0.00 € / 90.00 €"));
  screen.click("Limit", 2);
  EXPECT_TRUE(screen.shows("Limit festlegen für Jörg")) << "the next press would be another patient's";
}

TEST_F(BillingPages, KeepAPayerFromItsEntryToItsDeletion) {
  screen.open("payer");
  screen.click("Neuer Eintrag");
  screen.type("Name:", "AOK <Süd> & Co");
  screen.type("Ort", " Passau", 2);
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("G gesetzlich"));
  EXPECT_EQ(tables.rows("SELECT quote(city), billing_city, active FROM payers"), "''| Passau|1");

  screen.click("AOK <Süd> & Co");
  screen.click("Bearbeiten");
  screen.click("Beihilfe");
  screen.click("Aktiv:");
  tables.run("CREATE TRIGGER full BEFORE UPDATE ON payers BEGIN SELECT raise(ABORT, 'voll'); END");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Nicht gespeichert: voll"));
  tables.run("DROP TRIGGER full");
  screen.click("Speichern");
  EXPECT_EQ(tables.rows("SELECT art, billing_city, active FROM payers"), "beihilfe| Passau|0");

  const auto remove = [&] {
    screen.click("AOK <Süd> & Co");
    screen.click("Löschen");
    screen.click("OK");
  };
  tables.run("UPDATE payers SET contact_phone = '030 123'");  // in another window
  remove();
  EXPECT_TRUE(screen.shows("inzwischen anderswo geändert. Bitte sehen Sie ihn sich noch einmal an."));
  screen.click("OK");
  remove();
  EXPECT_TRUE(screen.shows("Keine Kostenträger vorhanden."));
}

TEST_F(BillingPages, SaveAllChangedSettingsOrNoneAndNoOthers) {
  setenv("KX_FAKE_FLATPAK", "1", 1);
  tables.run("INSERT INTO app_settings VALUES ('company_iban', ' DE02 ')");
  screen.open("settings");
  EXPECT_TRUE(screen.shows("Flatpak (Sandbox)"));
  EXPECT_EQ(screen.typed("IBAN:"), " DE02 ");
  screen.type("IBAN:", "");
  screen.click("Zurücksetzen");
  EXPECT_EQ(screen.typed("IBAN:"), " DE02 ");
  const auto look_elsewhere = [&] { screen.open("payer"), screen.open("settings"); };
  screen.type("Name des Pflegedienstes:", "Pflege & Co");
  screen.type("TI-Mock-Basisordner (KIM/ePA):", "ti");
  tables.run("UPDATE app_settings SET value = 'DE03' WHERE key = 'company_iban'");  // in another window
  look_elsewhere();
  EXPECT_EQ(screen.typed("Name des Pflegedienstes:") + screen.typed("IBAN:"), "Pflege & CoDE03");

  const std::string stored = "SELECT key, value FROM app_settings WHERE key LIKE 'company%' AND value <> ''";
  tables.run(R"(CREATE TRIGGER full BEFORE INSERT ON app_settings WHEN NEW.key = 'ti_mock_path'
                BEGIN SELECT raise(ABORT, 'voll'); END)");
  EXPECT_TRUE(answers("Einstellungen speichern", "voll"));
  EXPECT_EQ(tables.rows(stored), "company_iban|DE03");
  tables.run("DROP TRIGGER full");
  EXPECT_TRUE(answers("Einstellungen speichern", "Einstellungen gespeichert"));
  EXPECT_EQ(tables.rows(stored), "company_iban|DE03\ncompany_name|Pflege & Co");

  screen.type("IBAN:", "DE03120300000000202051");
  EXPECT_TRUE(answers("Einstellungen speichern", "Ihre Prüfziffern passen nicht"));
  const std::string sound = "DE02120300000000202051";
  screen.type("IBAN:", sound);
  tables.run("UPDATE app_settings SET value = 'DE05' WHERE key = 'company_iban'");
  for (int press = 0; press < 2; ++press) {
    EXPECT_TRUE(answers("Einstellungen speichern", "auch anderswo geändert. „Zurücksetzen“ zeigt"));
    look_elsewhere();
  }
  EXPECT_EQ(screen.typed("IBAN:"), sound);
  EXPECT_EQ(tables.rows(stored), "company_iban|DE05\ncompany_name|Pflege & Co");
  screen.click("Zurücksetzen");
  EXPECT_EQ(screen.typed("IBAN:"), "DE05");
}
