#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "support/hand.h"
#include "support/screen.h"

namespace {

using support::value;

struct ServicePages : testing::Test {
  ServicePages() {
    EXPECT_TRUE(db::open_all_stores(data_dir::db_path()));
    database.exec(R"(INSERT INTO patients (first_name, last_name, birth_date, created_at, updated_at) VALUES
      ('Änne', 'Adam', '1940-01-01', '2024-01-01 08:00:00', '2024-01-01 08:00:00'),
      ('Jörg', 'Groß <b> & Co', '1950-01-01', '2024-01-01 08:00:00', '2024-01-01 08:00:00'))");
    screen.open("dashboard");
    state.set_current_patient_id(1);
  }

  void show_tab(int number) { support::Screen::all<Gtk::Notebook>().front()->set_current_page(number); }

  void record(const std::string& date, const std::string& type, const std::string& minutes) {
    screen.click("Neuer Eintrag");
    screen.type("Datum (TT.MM.JJJJ)", date);
    screen.type("Art der Leistung", type);
    screen.type("Dauer (Minuten)", minutes);
    screen.click("Speichern");
  }

  const std::string today = base::dates::shown(base::dates::today());
  support::Screen screen;
  const app_state::AppState& state = screen.state;
  SQLite::Database database = screen.folder.database();
};

}  // namespace

TEST_F(ServicePages, TakeAServiceFromTheCatalogueIntoTheDocumentation) {
  state.navigate("service_catalog");
  EXPECT_TRUE(screen.shows("Keine Leistungsarten definiert."));
  screen.click("Neue Leistungsart");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Bitte geben Sie einen Namen ein."));
  screen.type("Name:", " Große Körperpflege ");
  screen.type("Standard-Dauer (Minuten):", "3");
  screen.choose("Kategorie:", "SGB XI");
  screen.choose("Leistungskomplex (§ 89 SGB XI) — optional, für LK-Abrechnung:",
                "7b – Darm- und Blasenentleerung (7b) (200 Pkt)");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows(" —   |  5 Min  |  SGB XI  |  LK 7b (200 Pkt)"));

  show_tab(1);
  screen.click("Neuer Preis");
  screen.type("Preis pro Minute (€):", "0,80");
  screen.click("Speichern");
  EXPECT_TRUE(
      screen.shows("Unter SGB XI gilt für 'Große Körperpflege' der Leistungskomplex 7b und nicht dieser Preis."));
  screen.click("OK");
  EXPECT_TRUE(screen.shows("Große Körperpflege  |  SGB XI  |  0.80€/Min  |  ab 20"));
  EXPECT_EQ(value(database, "SELECT rate_per_minute || ' ' || (valid_from = date('now', 'localtime')) FROM price_list"),
            "0.8 1");

  state.navigate("docs");
  record(today, "große körperpflge", "30");
  EXPECT_TRUE(screen.shows("'große körperpflge' ist keine aktive Leistungsart."));
  screen.click("Zurück");
  EXPECT_EQ(value(database, "SELECT count(*) FROM care_services"), "0");
  screen.type("Art der Leistung", "große körperpflege");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows(today + " - Große Körperpflege"));
  EXPECT_TRUE(screen.shows("30 min"));
  EXPECT_EQ(
      value(database, "SELECT patient_id || service_type || billing_category || duration_minutes FROM care_services"),
      "1Große KörperpflegeSGB XI30");
}

TEST_F(ServicePages, KeepAFormOpenUntilItsInputIsSound) {
  database.exec("INSERT INTO service_types (name) VALUES ('Baden (ID:7)')");
  state.navigate("service_catalog");
  show_tab(1);
  screen.click("Neuer Preis");
  struct Case {
    const char *field, *nonsense, *refusal, *sound;
  };
  for (const Case& entry : {Case{"Preis pro Minute (€):", "viel", "Preis pro Minute: Bitte", "1.5"},
                            Case{"Preis pro Minute (€):", "1e999", "Preis pro Minute: Bitte", "0.865"},
                            Case{"z.B. 5.00", "1.500", "Pauschalpreis pro Besuch: Bitte", "5,13"},
                            Case{"Gültig ab (YYYY-MM-DD):", "2025-02-30", "Gültig ab: Bitte", ""},
                            Case{"z.B. 2026-12-31", "31.12.2026", "Gültig bis: Bitte", " 2026-12-31 "},
                            Case{"Gültig ab (YYYY-MM-DD):", "2027-01-01", "Das Ende liegt vor dem Beginn", ""}}) {
    screen.type(entry.field, entry.nonsense);
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows(entry.refusal)) << entry.nonsense;
    EXPECT_EQ(screen.typed(entry.field), entry.nonsense);
    screen.type(entry.field, entry.sound);
  }
  EXPECT_EQ(value(database, "SELECT count(*) FROM price_list"), "0");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Baden (ID:7)  |  SGB V  |  0.865€/Min 5.13€/Besuch  |   → 2026-12-31"));

  state.navigate("docs");
  for (const auto& [date, minutes] : {std::pair{"31.02.2025", "5"},
                                      {"2025-03-01", "5"},
                                      {"1.3.25", "5"},
                                      {"1.3.2025", "abc"},
                                      {"1.3.2025", "-15"},
                                      {"1.3.2025", "3000000000"}}) {
    record(date, "Baden", minutes);
    EXPECT_TRUE(screen.shows("Ungültige")) << date << " " << minutes;
    screen.click("Abbrechen");
  }
  EXPECT_EQ(value(database, "SELECT count(*) FROM care_services"), "0");
  record("1.3.2025", "", "5");
  EXPECT_TRUE(screen.shows("Der 01.03.2025 liegt mehr als zwei Monate zurück."));
  screen.click("Zurück");
  screen.type("Datum (TT.MM.JJJJ)", "1.3.2999");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Der 01.03.2999 liegt in der Zukunft."));
  screen.click("Trotzdem speichern");
  EXPECT_TRUE(screen.shows("Die Art der Leistung fehlt."));
  screen.click("Zurück");
  screen.type("Datum (TT.MM.JJJJ)", "1.3.2025");
  for (const char* button : {"Speichern", "Trotzdem speichern", "Trotzdem speichern"}) screen.click(button);
  EXPECT_EQ(value(database, "SELECT service_date || duration_minutes FROM care_services"), "2025-03-015");
}

TEST_F(ServicePages, AskForMinutesOnlyWhereTheyCostAndBeforeAnythingIsBilledPrivately) {
  database.exec(R"(INSERT INTO service_types (name, category, lk_code) VALUES ('Baden', 'SGB XI', '1'),
      ('Betten', 'SGB XI', NULL), ('Einkaufen', 'Alle', NULL);
    INSERT INTO price_list (service_type_id, billing_category, flat_rate_per_visit, valid_from)
      VALUES (3, 'Privat', 5, date('now', 'localtime')))");
  const std::string yesterday = base::dates::shown(base::dates::days_after(base::dates::today(), -1));
  state.navigate("docs");
  record(yesterday, "Baden", "");
  EXPECT_TRUE(screen.shows(yesterday + " - Baden"));
  for (const auto& [type, minutes] : {std::pair{"Betten", ""}, {"Betten", "0"}, {"Einkaufen", ""}}) {
    record(yesterday, type, minutes);
    EXPECT_TRUE(screen.shows("Die Dauer fehlt. Diese Leistung wird nach Minuten berechnet.")) << type;
    screen.click("Abbrechen");
  }
  record(today, "einkaufen", "");
  EXPECT_TRUE(screen.shows("Die Leistung wird dem Patienten privat berechnet."));
  EXPECT_FALSE(screen.shows("keine aktive Leistungsart"));
  support::Hand hand;
  for (const char* key : {"Tab", "space"}) hand.key(key);
  EXPECT_FALSE(screen.shows(today + " - Einkaufen")) << "they were meant for the next patient";
  screen.click("Speichern");
  screen.click("Trotzdem speichern");
  EXPECT_TRUE(screen.shows(today + " - Einkaufen"));
}

TEST_F(ServicePages, PriceTheLeistungskomplexeByThePointValue) {
  state.navigate("service_catalog");
  show_tab(2);
  EXPECT_TRUE(screen.shows("26.33 €"));
  for (const char* nonsense : {"", "9,75", "1", "viel"}) {
    screen.type("Punktwert (€/Punkt, § 89 Rahmenvereinbarung, je Landesvertrag verhandelt):", nonsense);
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows("Ungültiger Wert (z. B. 0,0975)."));
  }
  EXPECT_TRUE(screen.shows("26.33 €"));
  screen.type("Punktwert (€/Punkt, § 89 Rahmenvereinbarung, je Landesvertrag verhandelt):", " 0,0985");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Gespeichert: 0.0985 €/Punkt"));
  EXPECT_TRUE(screen.shows("26.60 €"));
  EXPECT_EQ(value(database, "SELECT value FROM app_config WHERE key = 'lk_punktwert'"), "0,0985");

  // Somebody else changes it: what stands in the entry is what the prices were made of.
  database.exec("UPDATE app_config SET value = '0,1' WHERE key = 'lk_punktwert'");
  state.refresh_current_page();
  EXPECT_TRUE(screen.shows("27.00 €"));
  EXPECT_EQ(screen.typed("Punktwert (€/Punkt, § 89 Rahmenvereinbarung, je Landesvertrag verhandelt):"), "0.1000");
  database.exec("UPDATE app_config SET value = '0,11' WHERE key = 'lk_punktwert'");
  for (const char* told : {"Inzwischen wurden anderswo 0.1100 €/Punkt gespeichert.", "Gespeichert: 0.1000 €/Punkt"}) {
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows(told));
  }
}

TEST_F(ServicePages, DeleteOnlyWhatIsConfirmed) {
  database.exec(R"(INSERT INTO service_types (name, lk_code) VALUES ('<b>Baden</b> & Co', '18');
    INSERT INTO price_list (service_type_id, valid_from) VALUES (1, '2025-01-01');)");
  state.navigate("service_catalog");
  EXPECT_TRUE(screen.shows("  |  LK 18?"));
  for (const char* answer : {"Cancel", "OK"}) {
    screen.click("<b>Baden</b> & Co");
    screen.click("Löschen");
    EXPECT_TRUE(screen.shows("Leistungsart '<b>Baden</b> & Co' wirklich löschen?"));
    screen.click(answer);
    screen.finish_work();
  }
  EXPECT_TRUE(screen.shows("Keine Leistungsarten definiert."));
  show_tab(1);
  EXPECT_TRUE(screen.shows("Keine Preise definiert."));
}

TEST_F(ServicePages, SaySoWhenATypeIsGone) {
  database.exec("INSERT INTO service_types (name, category) VALUES ('Baden', 'Privat')");
  state.navigate("service_catalog");
  screen.click("Baden");
  screen.click("Bearbeiten");
  database.exec("DELETE FROM service_types");
  screen.click("Speichern");
  screen.finish_work();
  EXPECT_TRUE(screen.shows("Dieser Eintrag wurde inzwischen gelöscht."));
  screen.click("Abbrechen");
  screen.click("Baden");
  screen.click("Bearbeiten");
  EXPECT_TRUE(screen.shows("Leistungsart 'Baden' kann nicht bearbeitet werden"));
  screen.click("OK");
  EXPECT_TRUE(screen.shows("Keine Leistungsarten definiert."));
}

TEST_F(ServicePages, ChangeNothingElseOfAServiceType) {
  database.exec("INSERT INTO service_types (name, category, lk_code) VALUES ('Baden', 'SGB VII', '18')");
  state.navigate("service_catalog");
  screen.click("Baden");
  screen.click("Bearbeiten");
  screen.type("Name:", "Duschen");
  screen.click("Speichern");
  screen.finish_work();
  EXPECT_EQ(value(database, "SELECT name || category || lk_code FROM service_types"), "DuschenSGB VII18");
}

TEST_F(ServicePages, TheDocumentationFollowsThePatient) {
  database.exec(R"(INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by,
      created_at, updated_at) VALUES (1, 'Baden', '2025-03-05', 45, 'Eva', '2025-03-05 08:00:00', '2025-03-05 08:00:00'),
      (2, 'Einkaufen', '2025-03-05', 45, 'Eva', '2025-03-05 08:00:00', '2025-03-05 08:00:00'))");
  state.set_current_patient_id(0);
  state.navigate("docs");
  EXPECT_FALSE(screen.shows("05.03.2025")) << "nobody has chosen the first in the alphabet";
  state.set_current_patient_id(2);
  EXPECT_TRUE(screen.shows("05.03.2025 - Einkaufen"));
  EXPECT_TRUE(screen.shows("Patient: Jörg Groß <b> & Co"));

  // Somebody new stands before the others; the patient in view stays.
  state.navigate("dashboard");
  database.exec(
      "INSERT INTO patients (first_name, last_name, birth_date, created_at, updated_at) VALUES "
      "('Eva', '1', '1940-01-01', '2024-01-01 08:00:00', '2024-01-01 08:00:00')");
  state.set_current_patient_id(0);
  state.navigate("docs");
  EXPECT_TRUE(screen.shows("05.03.2025 - Einkaufen"));
  screen.choose("Patient:", "Änne Adam");
  EXPECT_EQ(state.get_current_patient_id(), 1);
  EXPECT_TRUE(screen.shows("05.03.2025 - Baden"));

  // What is recorded for somebody else is in view at once, even for one who came while the page was open.
  database.exec(
      "INSERT INTO patients (first_name, last_name, birth_date, created_at, updated_at) "
      "SELECT 'Ida', last_name, birth_date, created_at, updated_at FROM patients WHERE first_name = 'Eva'");
  screen.click("Neuer Eintrag");
  screen.choose("Patient", "Ida 1");
  screen.type("Datum (TT.MM.JJJJ)", today);
  screen.type("Dauer (Minuten)", "5");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows(today + " - "));
  EXPECT_FALSE(screen.shows("Baden"));
}

TEST_F(ServicePages, TheDocumentationOpensAtTheNewestOfThousands) {
  database.exec(R"(WITH RECURSIVE days(past) AS (SELECT 0 UNION ALL SELECT past + 1 FROM days WHERE past < 3000)
    INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by, created_at,
      updated_at) SELECT 1, 'Baden', date('2025-03-05', -past || ' days'), 45, 'Eva', '2025-03-05 08:00:00',
      '2025-03-05 08:00:00' FROM days)");
  state.navigate("docs");
  EXPECT_TRUE(screen.until([] { return support::Screen::shows("05.03.2025 - Baden"); }));
  EXPECT_FALSE(screen.shows("17.12.2016 - Baden")) << "a row for every service takes many seconds";
}

TEST_F(ServicePages, SaySoWhenThePatientIsGone) {
  state.navigate("docs");
  screen.click("Neuer Eintrag");
  database.exec("DELETE FROM patients");
  screen.type("Datum (TT.MM.JJJJ)", today);
  screen.type("Dauer (Minuten)", "5");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Wozu dieser Eintrag gehört, wurde inzwischen gelöscht."));
}

TEST_F(ServicePages, KeepTheInputWhileTheDatabaseIsLocked) {
  state.navigate("docs");
  SQLite::Transaction writing(database, SQLite::TransactionBehavior::IMMEDIATE);
  record(today, "Baden", "30");
  EXPECT_TRUE(screen.shows("database is locked"));
  EXPECT_EQ(screen.typed("Art der Leistung"), "Baden");
  writing.commit();
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows(today + " - Baden"));
}

TEST_F(ServicePages, DoNotTakePatientsThatCannotBeReadForNone) {
  state.navigate("docs");
  EXPECT_TRUE(screen.shows("Noch keine Leistungen dokumentiert."));
  database.exec("DROP TABLE patients; CREATE VIEW patients AS SELECT * FROM nowhere");
  state.refresh_current_page();
  EXPECT_FALSE(screen.shows("Noch keine Leistungen dokumentiert."));
  record(today, "Baden", "30");
  EXPECT_TRUE(screen.shows("Patienten nicht lesbar: "));
}
