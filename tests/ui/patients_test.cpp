#include "ui/pages/patients/page.h"

#include <future>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "base/json.h"
#include "db/payer_db.h"
#include "support/patients.h"
#include "support/screen.h"

using db::patient_db::Patient;
using db::patient_db::PatientDb;
using support::patient;

namespace {

struct PatientsPage : testing::Test {
  void open() { screen.open("patients"); }
  void insert(const Patient& entered) { ASSERT_TRUE(store.insert(entered)); }
  void choose_in_row(const std::string& name, const std::string& entry) {
    screen.click(name);
    screen.click(entry);
  }
  void enter_birth_date(const std::string& day, const std::string& month, const std::string& year) {
    screen.type("TT", day);
    screen.type("MM", month);
    screen.type("JJJJ", year);
  }
  std::string count() { return support::value(database, "SELECT count(*) FROM patients"); }

  support::Screen screen;
  const app_state::AppState& state = screen.state;
  PatientDb store = *PatientDb::open();
  SQLite::Database database = screen.folder.database();
};

}  // namespace

TEST_F(PatientsPage, EntersFindsAndChangesAPatient) {
  insert(support::full_patient("Groß & Klein"));
  insert(patient("<b>x</b>"));
  open();
  screen.click("Neuer Eintrag");
  screen.type("Vorname", "Kate");
  screen.type("Nachname", "O'Brien");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Geben Sie das vollständige Geburtsdatum (TT/MM/JJJJ) ein.")) << "nobody guesses it";
  enter_birth_date(" 7", "1", "1970");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("O'Brien, Kate"));
  EXPECT_TRUE(screen.shows("<b>x</b>, Eva"));
  EXPECT_EQ(support::value(database, "SELECT birth_date FROM patients WHERE id = 3"), "1970-01-07");
  EXPECT_EQ(support::value(database, "SELECT street = '' AND middle_name IS NULL FROM patients WHERE id = 3"), "1");

  // Changing one thing leaves everything else alone, down to an empty text where another field has none.
  database.exec("UPDATE patients SET middle_name = '', relief_budget = 12.3456 WHERE id = 1");
  const Patient before = **store.get_by_id(1);
  screen.type("SUCHE NACH PATIENT...", "ß & k");
  EXPECT_FALSE(screen.shows("O'Brien"));
  choose_in_row("Groß & Klein, first_name 'ä'", "Bearbeiten");
  EXPECT_EQ(screen.typed("Nachname"), "Groß & Klein");
  screen.type("Telefon", "030 123");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("030 123"));
  EXPECT_TRUE(screen.shows("O'Brien")) << "everybody is in the list again";
  EXPECT_EQ(screen.typed("SUCHE NACH PATIENT..."), "");
  Patient after = **store.get_by_id(1);
  EXPECT_EQ(after.phone, "030 123");
  EXPECT_GT(after.updated_at, before.updated_at);
  after.phone = before.phone;
  after.updated_at = before.updated_at;
  EXPECT_EQ(base::json::write(after).dump(1), base::json::write(before).dump(1));
}

TEST_F(PatientsPage, TurnsToThePatientWhoWasJustStored) {
  for (int number = 10; number < 90; ++number) insert(patient("Klein " + std::to_string(number)));
  open();
  screen.type("SUCHE NACH PATIENT...", "Klein 10");
  screen.click("Neuer Eintrag");
  screen.type("Vorname", "Eva");
  screen.type("Nachname", "Zimmer");
  enter_birth_date("7", "3", "1950");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Zimmer, Eva"));
  EXPECT_FALSE(screen.shows("Klein 10"));
}

TEST_F(PatientsPage, KeepsItsRowsAndColumnsWhateverWasPasted) {
  Patient pasted = patient("Klein\nKlein", std::string(300, 'x'));
  pasted.phone = "030 1\n030 2";
  insert(pasted);
  insert(patient("Müller"));
  open();
  const auto columns = screen.all<Gtk::ScrolledWindow>().back()->get_hadjustment();
  EXPECT_LE(columns->get_upper(), columns->get_page_size());
  std::set<int> heights;
  for (const Gtk::Button* button : screen.all<Gtk::Button>())
    if (button->has_css_class("ispf-link")) heights.insert(button->get_height());
  EXPECT_EQ(heights.size(), 1u);
}

TEST_F(PatientsPage, SaysWhatIsWrongAndKeepsTheInput) {
  open();
  screen.click("Neuer Eintrag");
  const char* const incomplete = "Geben Sie das vollständige Geburtsdatum (TT/MM/JJJJ) ein.";
  const char* const invalid = "Ungültiges Geburtsdatum (TT/MM/JJJJ).";
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Vorname und Nachname sind Pflichtfelder."));
  screen.type("Vorname", "   ");
  screen.type("Nachname", "Klein");
  const std::string tomorrow = base::dates::format(base::dates::days_after(base::dates::today(), 1)),
                    year_of_it = tomorrow.substr(0, 4), month_of_it = tomorrow.substr(5, 2);
  for (const auto& [day, month, year, said] :
       {std::tuple("", "1", "1950", incomplete),
        {"7.", "1", "1950", incomplete},
        {"-1", "1", "1950", incomplete},
        {"1", "März", "1950", incomplete},
        {"31", "02", "1950", invalid},
        {"29", "02", "2023", invalid},
        {"1", "257", "1950", invalid},
        {"1", "1", "19500", invalid},
        {"1", "1", "0", invalid},
        {"1", "1", "23", invalid},
        {"31", "12", "1899", invalid},
        {tomorrow.c_str() + 8, month_of_it.c_str(), year_of_it.c_str(), invalid}}) {
    enter_birth_date(day, month, year);
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows(said)) << day << "/" << month << "/" << year;
  }
  enter_birth_date("29", " 2 ", "2024");
  screen.click("Medizin & Notfall");
  for (const char* budget : {"1.234,56", "viel", "1e3"}) {
    screen.type("Aktueller Stand (€)", budget);
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows(std::string("„") + budget + "“")) << budget;
  }
  EXPECT_EQ(count(), "0");
  screen.type("Aktueller Stand (€)", "12,5");
  screen.click("Abrechnung");
  screen.type("Firma (optional)", "Groß & Co");
  screen.click("Speichern");
  EXPECT_EQ(screen.windows().size(), 1u);
  EXPECT_EQ(support::value(database,
                           "SELECT first_name || '|' || birth_date || '|' || relief_budget || '|' || invoice_recipient "
                           "|| '|' || invoice_recipient_company FROM patients"),
            "   |2024-02-29|12.5|Groß & Co|Groß & Co");
}

TEST_F(PatientsPage, KeepsTheInputWhileTheDatabaseIsLocked) {
  open();
  screen.click("Neuer Eintrag");
  screen.type("Vorname", "Eva");
  screen.type("Nachname", "Klein");
  enter_birth_date("7", "3", "1950");
  screen.type("Telefon", "030 123");
  database.exec("BEGIN IMMEDIATE");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Fehler beim Speichern in der Datenbank."));
  EXPECT_EQ(screen.typed("Telefon"), "030 123");
  database.exec("ROLLBACK");
  setenv("KESTROWANDELIN_DB", "/nirgends/kestrowandelin.db", 1);
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Fehler: Datenbankverbindung fehlgeschlagen."));
  unsetenv("KESTROWANDELIN_DB");
  screen.click("Speichern");
  EXPECT_EQ(count(), "1");
  EXPECT_TRUE(screen.shows("Klein, Eva"));
}

TEST_F(PatientsPage, KeepsWhatSomebodyElseIsJustWriting) {
  insert(patient("Klein"));
  open();
  choose_in_row("Klein, Eva", "Bearbeiten");
  screen.type("Telefon", "030 123");
  std::promise<void> writing;
  std::thread somebody([&] {
    SQLite::Database connection = screen.folder.database();
    db::Transaction change(connection);
    connection.exec("UPDATE patients SET city = 'Potsdam'");
    writing.set_value();
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    change.commit();
  });
  writing.get_future().wait();
  screen.click("Speichern");
  somebody.join();
  EXPECT_EQ(support::value(database, "SELECT phone || ' ' || city FROM patients"), "030 123 Potsdam");
}

TEST_F(PatientsPage, TheRowMenuGivesTheKeyboardBackWhereItWas) {
  Gtk::Settings::get_default()->property_gtk_enable_animations() = false;  // scrolling takes a moment otherwise
  for (int number = 10; number < 90; ++number) insert(patient("Klein " + std::to_string(number)));
  open();
  const auto scroll = screen.all<Gtk::ScrolledWindow>().back()->get_vadjustment();
  Gtk::Button* last = nullptr;
  for (Gtk::Button* button : screen.all<Gtk::Button>())
    if (button->has_css_class("ispf-link")) last = button;
  last->grab_focus();
  screen.settle();
  const double before = scroll->get_value();
  last->activate();
  ASSERT_TRUE(screen.until([&] { return !screen.all<Gtk::Popover>().empty(); }));
  auto& menu = *screen.all<Gtk::Popover>().front();
  for (int entry = 0; entry < 2; ++entry) menu.child_focus(Gtk::DirectionType::TAB_FORWARD);
  screen.settle();
  EXPECT_EQ(scroll->get_value(), before);
  menu.popdown();
  screen.settle();
  EXPECT_TRUE(last->is_focus());
}

TEST_F(PatientsPage, ASecondDialogKeepsWhatTheFirstStoredButNotOverIt) {
  insert(patient("Klein"));
  open();
  choose_in_row("Klein, Eva", "Bearbeiten");
  database.exec("UPDATE patients SET allergies = 'Pollen, Penicillin', phone = '030'");
  screen.click("Versicherung");
  screen.type("Pflegegrad (1-5)", " 3 ");
  screen.click("Medizin & Notfall");
  screen.type("Allergien (durch Komma getrennt)", "Pollen, Latex");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("inzwischen anderswo geändert"));
  screen.type("Allergien (durch Komma getrennt)", "");
  screen.click("Speichern");
  EXPECT_EQ(support::value(database, "SELECT allergies || phone || care_level FROM patients"),
            "Pollen, Penicillin0303");
}

TEST_F(PatientsPage, ADialogOfADeletedPatientStaysOpen) {
  insert(patient("Klein"));
  open();
  choose_in_row("Klein, Eva", "Bearbeiten");
  database.exec("DELETE FROM patients");
  screen.type("Telefon", "030 123");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("inzwischen gelöscht."));
  EXPECT_EQ(screen.typed("Telefon"), "030 123");
  screen.click("Abbrechen");
  choose_in_row("Klein, Eva", "Bearbeiten");
  EXPECT_TRUE(screen.shows("Patient mit ID 1 nicht gefunden"));
  screen.click("OK");
  EXPECT_TRUE(screen.shows("Keine Patienten vorhanden."));
}

TEST_F(PatientsPage, TellsNamesakesApartInListAndForm) {
  for (int sister = 0; sister < 2; ++sister) insert(patient("Klein"));
  open();
  choose_in_row("Klein, Eva (#2)", "Bearbeiten");
  EXPECT_EQ(screen.typed("Nachname"), "Klein");
}

TEST_F(PatientsPage, DeletesOnlyWhatIsConfirmedAndPossible) {
  for (const char* name : {"Klein", "Groß"}) insert(patient(name));
  database.exec("CREATE TABLE others (patient_id INTEGER REFERENCES patients(id)); INSERT INTO others VALUES (2)");
  open();
  state.set_current_patient_id(1);
  database.exec(R"(INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by,
    created_at, updated_at) VALUES (1, '', '2025-03-05', 45, '', '', ''))");
  choose_in_row("Klein, Eva", "Löschen");
  EXPECT_TRUE(screen.shows("Patient Klein, Eva wirklich löschen?"));
  EXPECT_TRUE(screen.shows("Mit gelöscht werden: 1 nicht abgerechnete Leistung(en). Diese Aktion"));
  screen.click("Cancel");
  EXPECT_EQ(count(), "2");
  database.exec("UPDATE patients SET last_name = 'KLEIN' WHERE id = 2");
  choose_in_row("Klein, Eva", "Löschen");
  EXPECT_TRUE(screen.shows("Patient Klein, Eva (#1) wirklich löschen?")) << "not the other one";
  screen.click("Cancel");
  database.exec("UPDATE patients SET last_name = 'Groß' WHERE id = 2");
  choose_in_row("Klein, Eva", "Löschen");
  EXPECT_TRUE(screen.shows("Diese Aktion kann nicht rückgängig gemacht werden."));
  database.exec(R"(INSERT INTO vital_signs (patient_id, measured_at, created_at) VALUES (1, '', '');
    INSERT INTO prescriptions (patient_id, issued_date, valid_until, created_at, updated_at) VALUES (1, '', '', '', '');
    INSERT INTO deployments (staff_id, patient_id, service_date, start_time, end_time, created_at, updated_at) VALUES
      (1, 1, '', '', '', '', ''), (1, 1, '', '', '', '', '');
    INSERT INTO invoices (patient_id, patient_name, invoice_number, status, total_amount, period_start, period_end,
      created_at, updated_at) VALUES (1, '', 'a', 'gesendet', 10.5, '', '', '', ''),
      (1, '', 'b', 'bezahlt', 2, '', '', '', ''), (1, '', 'c', 'geplant', 4, '', '', '', ''))");  // meanwhile
  screen.click("OK");
  EXPECT_TRUE(
      screen.shows("3 Rechnung(en) (2 davon gesendet oder bezahlt, zusammen 12.50 €), 1 nicht abgerechnete "
                   "Leistung(en), 2 Einsätze, 1 Verordnung(en), 1 Messung(en)."));
  database.exec("UPDATE patients SET phone = '030 123' WHERE id = 1");  // in another window
  screen.click("OK");
  EXPECT_TRUE(screen.shows("inzwischen anderswo geändert. Bitte sehen Sie ihn sich noch einmal an."));
  screen.click("OK");
  choose_in_row("Klein, Eva", "Löschen");
  screen.click("OK");
  EXPECT_FALSE(screen.shows("Klein, Eva"));
  EXPECT_EQ(state.get_current_patient_id(), std::nullopt);

  choose_in_row("Groß, Eva", "Löschen");
  screen.click("OK");
  EXPECT_TRUE(screen.shows("Fehler beim Löschen: Es gibt noch Kontakte, Abwesenheiten"));
  EXPECT_TRUE(screen.shows("FOREIGN KEY constraint failed"));
  screen.click("OK");
  EXPECT_TRUE(screen.shows("Groß, Eva"));
}

TEST_F(PatientsPage, SaysThatAnotherCareLevelCountsForWhatIsNotBilledYet) {
  insert(patient("Klein"));
  open();
  database.exec(R"(INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by,
    created_at, updated_at) SELECT 1, '', day, 45, '', '', '' FROM (SELECT '2025-03-05' AS day UNION SELECT date('now')))");
  for (const auto& [field, told] : {std::pair{"Versichertennummer", false}, {"Pflegegrad (1-5)", true}}) {
    choose_in_row("Klein, Eva", "Bearbeiten");
    screen.click("Versicherung");
    screen.type(field, "4");
    screen.click("Speichern");
    EXPECT_EQ(screen.shows("2 Leistung(en) aus diesem und früheren Monaten sind noch nicht abgerechnet."), told)
        << field;
  }
}

TEST_F(PatientsPage, RefusesTheNameOfOneInsurerWithTheNumberOfAnother) {
  ASSERT_TRUE(db::payer_db::PayerDb::open());
  database.exec(R"(INSERT INTO payers (name, ik_number, created_at, updated_at) VALUES
    ('AOK Nord & West', '109 519 005', '2025-01-01 08:00:00', '2025-01-01 08:00:00'),
    ('Kasse Süd', '18', '2025-01-01 08:00:00', '2025-01-01 08:00:00'))");
  insert(patient("Klein"));
  open();
  choose_in_row("Klein, Eva", "Bearbeiten");
  screen.click("Versicherung");
  screen.type("Versichertennummer", " A123 456 780");
  screen.type("Name der Krankenkasse", "aok nord & west ");
  screen.type("Kennnummer des Trägers (IK-Nummer)", "18");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("gehört zu „AOK Nord & West“ (IK: 109519005), die IK-Nummer 18 aber zu „Kasse Süd“."));
  screen.type("Kennnummer des Trägers (IK-Nummer)", "109 519 005");
  screen.click("Speichern");
  const std::string stored = "SELECT insurance_id || insurance_name || insurance_company_id || phone FROM patients";
  EXPECT_EQ(support::value(database, stored), "A123456780aok nord & west109519005");
  choose_in_row("Klein, Eva", "Bearbeiten");
  screen.click("Versicherung");
  screen.type("Name der Krankenkasse", "Neue Kasse");  // no payer yet
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Die IK-Nummer 109519005 gehört zu „AOK Nord & West“, nicht zu „Neue Kasse“."));
  screen.click("Abbrechen");
  // What became contradictory later keeps nobody from mending something else.
  database.exec(
      "UPDATE payers SET ik_number = '19' WHERE id = 1; UPDATE payers SET ik_number = '109519005' WHERE id = 2");
  choose_in_row("Klein, Eva", "Bearbeiten");
  screen.type("Telefon", "030");
  screen.click("Speichern");
  EXPECT_EQ(support::value(database, stored), "A123456780aok nord & west109519005030");
}

TEST_F(PatientsPage, ShowsOnlyATokenThatIsStored) {
  insert(patient("Klein"));
  database.exec("UPDATE patients SET sync_token = NULL");
  open();
  EXPECT_FALSE(screen.shows("Token drucken"));
  database.exec("CREATE TRIGGER full BEFORE UPDATE ON patients BEGIN SELECT RAISE(ABORT, 'voll'); END");
  screen.click("Token generieren & QR-Code");
  EXPECT_FALSE(screen.shows("pat-"));
  screen.click("OK");
  database.exec("DROP TRIGGER full");

  insert(patient("Aal"));  // which moves everybody down
  screen.click("Token generieren & QR-Code");
  const std::string token = support::value(database, "SELECT sync_token FROM patients WHERE id = 1");
  EXPECT_TRUE(screen.shows(token));
  EXPECT_TRUE(screen.shows("Patient: Klein, Eva"));
  screen.click("Schließen");
  EXPECT_TRUE(screen.shows("Token drucken"));
  screen.click("QR-Code anzeigen", 2);
  EXPECT_TRUE(screen.shows(token));
}

TEST_F(PatientsPage, SaysThatTheDatabaseCannotBeOpened) {
  insert(patient("Klein"));
  open();
  setenv("KESTROWANDELIN_DB", (screen.folder.path() / "fort" / "praxis.db").c_str(), 1);
  screen.click("Klein, Eva");
  screen.click("Bearbeiten");
  EXPECT_TRUE(screen.until([&] { return screen.shows("DB-Verbindung fehlgeschlagen: "); }));
  screen.click("OK");
  EXPECT_TRUE(screen.shows("[FEHLER] Datenbankfehler beim Laden der Patientenliste."));
}

TEST_F(PatientsPage, SaysThatTheListCannotBeRead) {
  insert(patient("Klein"));
  open();
  database.exec("UPDATE patients SET birth_date = 'gestern'");
  screen.click("↻");
  EXPECT_TRUE(screen.shows("[FEHLER] Fehler beim Laden der Patientenliste."));
  screen.type("SUCHE NACH PATIENT...", "Kl");
  EXPECT_TRUE(screen.shows("[FEHLER] Fehler bei der Suche."));
  screen.type("SUCHE NACH PATIENT...", "Groß");
  EXPECT_TRUE(screen.shows("Keine Patienten vorhanden."));
  EXPECT_FALSE(screen.shows("VERSICHERUNG"));
}
