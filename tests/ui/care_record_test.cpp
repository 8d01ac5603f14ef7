#include <gtest/gtest.h>

#include "base/files.h"
#include "db/all_stores.h"
#include "models/sis.h"
#include "support/hand.h"
#include "support/screen.h"
#include "ui/kit/photo.h"

namespace {

struct CareRecordPages : testing::Test {
  CareRecordPages() {
    EXPECT_TRUE(db::open_all_stores());
    database.exec(R"(INSERT INTO patients (first_name, last_name, birth_date, created_at, updated_at) VALUES
      ('Änne', 'Adam', '1940-01-01', '2024-01-01 08:00:00', '2024-01-01 08:00:00'),
      ('Jörg', 'Groß <b> & Co', '1950-01-01', '2024-01-01 08:00:00', '2024-01-01 08:00:00'))");
    screen.state.set_current_patient_id(2);
  }

  std::string value(const std::string& sql) { return support::value(database, sql); }

  // Presses the button while the table takes no rows, and again once it does: what is stored then was kept in the form.
  void save_at_second_try(const std::string& table, const std::string& button = "Speichern") {
    database.exec("CREATE TRIGGER full BEFORE INSERT ON " + table + " BEGIN SELECT RAISE(ABORT, 'Platte voll'); END");
    screen.click(button);
    screen.finish_work();
    EXPECT_TRUE(screen.shows("Platte voll")) << table;
    database.exec("DROP TRIGGER full");
    screen.click(button);
    screen.finish_work();
    EXPECT_FALSE(screen.shows("Platte voll")) << table;
  }

  support::Screen screen;
  SQLite::Database database = screen.folder.database();
};

}  // namespace

TEST_F(CareRecordPages, KeepContactsAndAbsencesWithTheirPatient) {
  screen.open("patient_detail");
  EXPECT_TRUE(screen.shows("Groß <b> & Co, Jörg"));
  screen.click("Kontakte");
  EXPECT_TRUE(screen.shows("Bezugspersonen & Kontakte"));
  screen.type("Name *", " Ute ");
  screen.type("Notiz", "nur <abends>");
  save_at_second_try("patient_contacts", "Kontakt hinzufügen");
  EXPECT_EQ(value("SELECT patient_id || contact_role || name FROM patient_contacts"), "2AngehörigeUte");
  EXPECT_TRUE(screen.shows("• nur <abends>"));
  screen.click("Kontakt löschen");
  EXPECT_TRUE(screen.shows("Noch keine Kontakte hinterlegt."));
  database.exec(
      "UPDATE patients SET emergency_contact_name = 'Murat & Ute', emergency_contact_relation = 'Sohn', "
      "emergency_contact_phone = '0171 1'");
  screen.type("Name *", "Dr. Abel");
  EXPECT_TRUE(screen.until([&] { return screen.shows("Murat & Ute, Sohn"); }, std::chrono::seconds(20)))
      << "an open record keeps up";
  screen.click("Kontakt hinzufügen");
  EXPECT_TRUE(screen.shows("Dr. Abel") && screen.shows("0171 1")) << "with what was typed";
  screen.click("Kontakt löschen");
  EXPECT_EQ(value("SELECT count(*) FROM patient_contacts"), "0") << "the emergency contact has no such button";
  const auto add_elsewhere = [&](const char* name) {
    db::execute(database, "INSERT INTO patient_contacts (patient_id, name, created_at) VALUES (2, ?1, '2024-01-01')",
                name);
  };
  for (const char* name : {"B", "D"}) add_elsewhere(name);
  screen.open("dashboard");
  screen.open("patient_detail");
  add_elsewhere("C");
  const double before = screen.top_of("Kontakt löschen");
  screen.click("Kontakt hinzufügen");
  EXPECT_TRUE(screen.shows("Bitte geben Sie einen Namen ein."));
  EXPECT_EQ(screen.top_of("Kontakt löschen"), before) << "the next click would delete a neighbour";
  for (int old = 0; old < 2; ++old) screen.click("Kontakt löschen");
  EXPECT_EQ(value("SELECT name FROM patient_contacts"), "C") << "a colleague's new one takes no old one's place";

  screen.click("Abwesenheiten");
  screen.type("Von (JJJJ-MM-TT)", "2000-01-01");
  screen.type("Bis (JJJJ-MM-TT)", "2999-01-01");
  const double at_home = screen.top_of("Abwesenheit eintragen");
  save_at_second_try("patient_absences", "Abwesenheit eintragen");
  EXPECT_TRUE(screen.shows("PATIENT IST HEUTE ABWESEND"));
  EXPECT_EQ(screen.top_of("Abwesenheit eintragen"), at_home) << "deleting it would move the others";
  screen.type("Grund", "Reha");
  screen.state.set_current_patient_id(1);
  EXPECT_FALSE(screen.shows("PATIENT IST HEUTE ABWESEND"));
  EXPECT_EQ(screen.typed("Grund"), "");
  screen.state.set_current_patient_id(9);
  EXPECT_TRUE(screen.shows("Patient nicht gefunden."));
  EXPECT_FALSE(screen.shows("Abwesenheit eintragen"));
}

TEST_F(CareRecordPages, CarryAnAssessmentIntoRecordAndDocumentation) {
  screen.open("sis");
  screen.click("Neuer Eintrag");
  for (const auto& topic : models::sis::topics)
    if (topic.form_place > 1) screen.choose(topic.form_label, topic.form_place == 10 ? "N/A" : "Selbstständig");
  screen.type("Pflegegrad / Bedarf", "PG 3");
  screen.type("Allgemeine Notizen:", "hört schlecht");
  screen.type("Datum (YYYY-MM-DD)", "5.3.2024");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Datum: Bitte geben Sie ein Datum wie"));
  screen.type("Datum (YYYY-MM-DD)", "2062-03-05");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Das Datum der Einschätzung liegt in der Zukunft."));
  screen.type("Datum (YYYY-MM-DD)", "2024-03-05");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Bitte wählen Sie noch eine Einschätzung für: Mobilität, Ernährung"));
  for (const char* topic : {"Mobilität", "Ernährung"}) screen.choose(topic, "Abhängig");
  save_at_second_try("sis_records");
  EXPECT_TRUE(screen.shows("Patient ID: 2 - Datum: 2024-03-05"));
  screen.click("Bearbeiten");
  screen.choose("Wohnsituation", "Abhängig");
  screen.click("Speichern");

  screen.open("docs");
  EXPECT_TRUE(screen.shows("2024-03-05: PG 3 – hört schlecht"));
  screen.open("patient_detail");
  EXPECT_TRUE(screen.shows("Haushalt . . . . : Nicht anwendbar [Nicht anwendbar]"));
  EXPECT_TRUE(screen.shows("Wohnsituation . . . . : Abhängig [Abhängig]"));
  screen.click("SIS-Bewertung");
  EXPECT_TRUE(screen.shows("Einschätzung vom 2024-03-05"));

  screen.open("sis");
  const std::tuple<const char*, const char*, const char*> answers[] = {
      {"2024-03-05", "Neu eingeschätzt: ein eigener Eintrag", "2024-03-05,2024-03-05"},  // set back after the answer
      {"2024-06-06", "Nur berichtigt: dieser Eintrag", "2024-03-05,2024-06-06"}};        // the new one stands first
  for (const auto& [day, answer, stored] : answers) {
    screen.click("Bearbeiten");
    EXPECT_FALSE(screen.shows("Neu eingeschätzt"));
    screen.type("Datum (YYYY-MM-DD)", "2024-06-05");
    screen.click("Speichern");
    screen.choose("Neu eingeschätzt oder nur berichtigt?", answer);
    screen.type("Datum (YYYY-MM-DD)", day);
    screen.click("Speichern");
    EXPECT_EQ(value("SELECT group_concat(assessment_date) FROM sis_records"), stored);
  }
  screen.click("Löschen");
  screen.click("OK");
  for (const auto& [answer, left] :
       {std::pair("Neu eingeschätzt: ein eigener Eintrag", "1"), std::pair("Nur berichtigt: dieser Eintrag", "0")}) {
    screen.state.set_current_patient_id(2);
    screen.click("Bearbeiten");
    screen.type("Patient ID:", "1");
    screen.click("Speichern");
    screen.choose("Neu eingeschätzt oder nur berichtigt?", answer);
    screen.click("Speichern");
    EXPECT_EQ(value("SELECT count(*) FROM sis_records WHERE patient_id = 2"), left);
    EXPECT_TRUE(screen.shows("Patient ID: 1 - Datum: 2024-03-05")) << "or somebody would enter it again";
  }
  for (int record = 0; record < 2; ++record) {
    screen.click("Löschen");
    screen.click("OK");
  }
  EXPECT_TRUE(screen.shows("Keine SIS-Daten für diesen Patienten."));
}

TEST_F(CareRecordPages, NameNobodyLikeSomebodyElse) {
  database.exec("UPDATE patients SET first_name = 'Änne', last_name = 'ADAM ' WHERE id = 2");
  screen.open("docs");
  screen.choose("Patient:", "Änne Adam (#1)");
  EXPECT_EQ(screen.state.get_current_patient_id(), 1);
  EXPECT_TRUE(screen.shows("Patient: Änne Adam (#1)"));

  screen.open("sis");
  screen.click("Neuer Eintrag");
  EXPECT_TRUE(screen.shows("Adam, Änne (#1)"));
  screen.type("Patient ID:", "2");
  EXPECT_TRUE(screen.shows("ADAM , Änne (#2)"));
  screen.type("Patient ID:", "3");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Patient ID: Diese ID gibt es nicht."));
  screen.click("Abbrechen");

  screen.open("patient_detail");
  screen.click("Pflegeplan (Ziele)");
  screen.click("Pflegebericht erstellen");
  EXPECT_TRUE(screen.shows("Änne Adam (#1)\n"));
}

TEST_F(CareRecordPages, TurnADeletedPatientIntoNobodyElse) {
  screen.open("docs");
  database.exec("DELETE FROM patients WHERE id = 2");  // in another window
  screen.click("Neuer Eintrag");
  screen.type("Datum (TT.MM.JJJJ)", "5.3.2024");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Bitte wählen Sie zuerst einen Patienten aus."));
  screen.click("Abbrechen");
  for (const char* page : {"wound", "vital_signs", "docs"}) {
    screen.open(page);
    EXPECT_FALSE(screen.shows("Adam")) << page;
  }
}

TEST_F(CareRecordPages, PlanReviewAndReportTheCare) {
  screen.open("patient_detail");
  screen.click("Pflegeplan (Ziele)");
  screen.click("Plan bearbeiten");
  screen.type("Pflegesituation / Diagnose (frei):", " Sturzgefahr ");
  save_at_second_try("care_plans");
  screen.click("+ Ziel/Maßnahme");
  screen.type("Ziel (mit Patient formuliert):", "Gehen");
  screen.type("Zieldatum (optional, JJJJ-MM-TT):", "2025-13-01");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Zieldatum: Bitte"));
  screen.type("Zieldatum (optional, JJJJ-MM-TT):", "");
  save_at_second_try("care_plan_entries");
  screen.click("Überprüfung dokumentieren");
  screen.type("Datum:", "2020-02-01");
  screen.type("Überprüft von:", "Ute");
  save_at_second_try("care_plan_reviews");
  EXPECT_TRUE(screen.shows("⚠ letzte Überprüfung: 2020-02-01 (fällig!)"));

  database.exec("UPDATE care_plan_entries SET goal = 'Treppen steigen'");  // somebody else, meanwhile
  for (const char* state : {"○", "●"}) {
    screen.click("⋮");
    screen.click("Abgeschlossen");
    EXPECT_TRUE(screen.shows(state + std::string(" Treppen steigen"))) << "nobody closes a goal unseen";
  }
  EXPECT_TRUE(screen.shows("Ziele & Maßnahmen (0 offen / 1 gesamt)"));
  screen.click("Pflegebericht erstellen");
  for (const char* part : {"Jörg Groß <b> & Co\n", "\n  Sturzgefahr\n", "01.02.2020 — durch Ute"})
    EXPECT_TRUE(screen.shows(part)) << part;
}

TEST_F(CareRecordPages, KeepBothOfTwoEditsOfAWound) {
  screen.open("wound");
  screen.click("Neuer Eintrag");
  EXPECT_TRUE(screen.shows("Patient: Groß <b> & Co Jörg (ID: 2)"));
  screen.type("Breite (cm)", "2,5");
  screen.type("Tiefe (cm)", "1");
  for (const char* wrong : {"nan", "-1", "1000000000000000000000000000000000000000"}) {
    screen.type("Länge (cm)", wrong);
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows("Länge: Bitte geben Sie ein Maß ein")) << wrong;
  }
  screen.type("Länge (cm)", "2.4");
  // The beginning of a phone's picture, whose copying was interrupted.
  ASSERT_TRUE(base::files::write(screen.folder.path() / "IMG_0001.HEIC", {"\0\0\0\030ftypheic\0\0\0\0mif1heic", 24}));
  const auto choose = [&] {
    screen.click("Foto auswählen...");
    screen.choose_file(screen.folder.path() / "IMG_0001.HEIC");
    screen.finish_work();
  };
  const auto& photo = *screen.all<ui::kit::Photo>().front();
  choose();
  EXPECT_EQ(photo.get_tooltip_text().find("Foto nicht lesbar: "), 0);  // and why, which newer decoders say themselves
  screen.type("Pfad zum Foto", "");
  EXPECT_FALSE(photo.get_has_tooltip()) << "not in the entry any more";
  choose();
  save_at_second_try("wound_records");
  EXPECT_TRUE(screen.shows("Größe: 2.5x2.4cm | Tiefe: 1.0cm | Fläche: 6.0 cm²  |  Volumen (geschätzt): 3.1 cm³"));
  EXPECT_TRUE(value("SELECT photo_path FROM wound_records").starts_with("wound_photos/"));

  database.exec("UPDATE wound_records SET photo_type = 'Röntgen', photo_capture_date = '2026-06-29 14:30:00'");
  screen.click("↻");
  for (const char* field : {"Lokalisation", "Behandlung:"}) {
    screen.click("Details");
    screen.type(field, field);
    screen.click("Speichern");
    screen.finish_work();
  }
  database.exec("UPDATE wound_records SET photo_description = 'neu'");  // in another window
  screen.click("Löschen");
  screen.click("OK");
  EXPECT_TRUE(screen.shows("inzwischen anderswo geändert. Bitte sehen Sie ihn sich noch einmal an."));
  screen.click("OK");
  EXPECT_EQ(value("SELECT printf('%d %s %s %s %s %.2f', patient_id, wound_location, treatment, photo_type, "
                  "photo_capture_date, length_cm) FROM wound_records"),
            "2 Lokalisation Behandlung: Röntgen 2026-06-29 14:30:00 2.40");

  database.exec("UPDATE wound_records SET width_cm = 0, length_cm = 0, depth_cm = 0");
  screen.click("↻");
  EXPECT_TRUE(screen.shows("Größe: nicht gemessen | "));
  screen.click("Details");
  database.exec("BEGIN IMMEDIATE; DELETE FROM wound_records");
  screen.click("Speichern");
  screen.press_escape();  // too early: nobody knows yet whether it is stored
  database.exec("COMMIT");
  screen.finish_work();
  EXPECT_TRUE(screen.shows("inzwischen gelöscht"));
}

TEST_F(CareRecordPages, AskWhetherAWoundWasMeasuredAnew) {
  database.exec(R"(INSERT INTO wound_records (patient_id, wound_type, wound_location, width_cm, length_cm, depth_cm,
    recorded_at, created_at, updated_at) VALUES (2, 'Dekubitus', 'Ferse', 3, 2, 1, '2024-07-01 08:00:00',
    '2024-07-01 08:00:00', '2024-07-01 08:00:00'))");
  const auto measures = [&] {
    return value("SELECT group_concat(width_cm || iif(recorded_at < '2025', ' old', ' new')) FROM wound_records");
  };
  const std::tuple<int, const char*, const char*, const char*> edits[] = {
      {1, "Neu gemessen: ein eigener Eintrag von heute", "3", "3.0 old,3.0 new"},  // of the same size after all
      {2, "Nur berichtigt: dieser Eintrag", "4", "4.0 old,3.0 new"}};              // the new one stands first
  screen.open("wound");
  for (const auto& [place, answer, width, stored] : edits) {
    const std::string before = measures();
    screen.click("Details", place);
    EXPECT_FALSE(screen.shows("Neu gemessen"));
    screen.type("Breite (cm)", "4");
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows("Neu gemessen oder nur berichtigt? Bitte"));
    EXPECT_EQ(measures(), before);
    screen.choose("Neu gemessen oder nur berichtigt?", answer);
    screen.type("Breite (cm)", width);
    screen.click("Speichern");
    screen.finish_work();
    EXPECT_EQ(measures(), stored);
  }
}

TEST_F(CareRecordPages, RaiseAnAlarmThatBecomesACareReport) {
  screen.open("vital_signs");
  screen.type("Temperatur", "38,5");
  screen.type("Aufgenommen von", "Ute");
  save_at_second_try("vital_signs");
  EXPECT_TRUE(screen.shows("Messung gespeichert. Auffälligkeiten:\nFieber: 38.5 °C"));
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Nichts gespeichert: ") && screen.shows("Messung gespeichert. Auffälligkeiten:"));
  screen.type("Schmerz (0–10)", "0");
  screen.type("Notizen:", "nach <Tee>");
  screen.click("Speichern");
  EXPECT_FALSE(screen.shows("Nichts gespeichert"));
  EXPECT_TRUE(screen.shows("Messung gespeichert. Kein Alarmwert erreicht."));
  EXPECT_EQ(value("SELECT group_concat(printf('%s %s %s %s', quote(heart_rate), quote(temperature), quote(pain_level), "
                  "recorded_by)) FROM vital_signs"),
            "NULL 38.5 NULL Ute,NULL NULL 0 Ute");
  screen.choose("Patient:", "-- Bitte wählen --");
  EXPECT_FALSE(screen.shows("Alarmwert") || screen.shows("Fieber"));
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Bitte wählen Sie einen Patienten."));

  screen.open("patient_detail");
  EXPECT_TRUE(screen.shows("Temp 38.5 °C") && screen.shows("nach <Tee> — Ute"));
  EXPECT_FALSE(screen.shows("Letzte Pflegeberichte"));
  screen.open("reports");
  screen.click("Pflegeberichte");
  screen.finish_work();
  screen.click("Bearbeiten");
  screen.choose("Patient:", "(bitte wählen)");
  screen.type("Bericht:", "Arzt informiert");
  const std::string alarm_time = value("SELECT report_date FROM care_reports");
  screen.click("Speichern");
  EXPECT_EQ(value("SELECT group_concat(printf('%s %s %s %s %s', patient_id, staff_id, category, report_text, "
                  "report_date)) FROM care_reports"),
            "2 System System-Alarm Arzt informiert " + alarm_time);

  screen.click("Neuer Eintrag");
  screen.type("Bericht:", "Ruhige Nacht");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Bitte wählen Sie zuerst einen Patienten aus."));
  screen.choose("Patient:", "Änne Adam (#1)");
  screen.type("Datum (JJJJ-MM-TT):", "31.11.2026");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Datum: Bitte geben Sie ein Datum"));
  screen.type("Datum (JJJJ-MM-TT):", "28.11.2062");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Das Datum des Berichts liegt in der Zukunft."));
  screen.type("Datum (JJJJ-MM-TT):", "28.11.2025");
  save_at_second_try("care_reports");
  EXPECT_EQ(value("SELECT report_date FROM care_reports WHERE patient_id = 1"), "2025-11-28");
  EXPECT_TRUE(screen.shows("[Allgemein] Patient: Änne Adam · ") && screen.shows("Ruhige Nacht"));

  screen.click("Neuer Eintrag");
  screen.choose("Patient:", "Änne Adam (#1)");
  database.exec("DELETE FROM patients WHERE id = 1");  // in another window
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Dieser Patient wurde inzwischen gelöscht."));
  screen.click("Abbrechen");
}

TEST_F(CareRecordPages, KeepTypedValuesWithTheirPatient) {
  screen.open("vital_signs");
  const std::tuple<const char*, const char*, const char*> refusals[] = {{"Blutzucker", "8 mmol/l", "in mg/dL"},
                                                                        {"Blutzucker", "12,4", "in mg/dL"},
                                                                        {"Blutzucker", "19", "in mg/dL"},
                                                                        {"/", "88", "Der erste Wert fehlt."}};
  for (const auto& [field, typed, refusal] : refusals) {
    screen.type(field, typed);
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows(refusal)) << typed;
    screen.type(field, "x");
    screen.click("Speichern");
    EXPECT_FALSE(screen.shows(refusal));
    screen.type(field, "0");
  }
  screen.type("Blutzucker", "180");
  screen.open("medication");
  screen.state.set_current_patient_id(1);
  screen.open("vital_signs");
  EXPECT_TRUE(screen.shows("Noch nicht gespeichert: die Werte von Jörg Groß <b> & Co (ID 2)"));
  screen.click("Speichern");
  EXPECT_FALSE(screen.shows("Noch nicht gespeichert"));
  EXPECT_EQ(screen.state.get_current_patient_id(), 1) << "or her next values would be his";
  EXPECT_TRUE(screen.shows("Änne Adam (ID 1)") && screen.shows("Jörg Groß <b> & Co (ID 2): Messung gespeichert."));
  screen.state.set_current_patient_id(2);
  EXPECT_FALSE(screen.shows("Messung gespeichert."));

  support::Hand hand;
  for (const auto& [whose, tabs] : {std::pair("Nein", 1), std::pair("Ja", 2)}) {
    screen.type("Notizen:", whose);
    screen.choose("Patient:", "-- Bitte wählen --");
    screen.choose("Patient:", "Änne Adam (ID 1)");
    const auto asked = [&] { return screen.shows("Sind die eingegebenen Werte von Änne Adam (ID 1)?"); };
    EXPECT_TRUE(screen.until(asked));
    hand.type("120 ");
    hand.key("Return");
    hand.key("Tab");
    hand.type("sehr müde");
    for (int tab = 0; tab < tabs; ++tab) hand.key("Tab");
    hand.key("Return");
    EXPECT_TRUE(asked()) << "somebody types on without looking up";
    hand.key("Tab");
    hand.pause();
    hand.key("Return");
    EXPECT_FALSE(asked());
    screen.click("Speichern");
  }
  EXPECT_EQ(value("SELECT group_concat(patient_id || notes) FROM vital_signs"), "2,2Nein,1Ja");

  screen.state.set_current_patient_id(2);
  screen.type("Puls", "70");
  screen.state.set_current_patient_id(1);
  EXPECT_TRUE(screen.shows("Noch nicht gespeichert: die Werte von Jörg"));
  screen.choose("Patient:", "Änne Adam (ID 1)");
  for (const char* at_once : {"Tab", "Tab", "space"}) hand.key(at_once);
  EXPECT_FALSE(screen.shows("Noch nicht gespeichert")) << "the global patient's, by now";
}

TEST_F(CareRecordPages, GenerateAndExportAReport) {
  const auto generate = [&] {
    screen.click("Bericht generieren");
    screen.finish_work();
  };
  screen.open("reports");
  screen.choose("Typ:", "Patienten-Pflegeübersicht");
  generate();
  EXPECT_TRUE(screen.shows("Patient │ Jörg Groß <b> & Co"));
  screen.choose("Format:", "CSV");
  screen.click("Exportieren");
  screen.finish_work();
  const auto file = base::files::read(screen.folder.path() / value("SELECT file_path FROM generated_reports"));
  ASSERT_TRUE(file);
  EXPECT_TRUE(screen.shows(fmt::format("Patienten-Pflegeübersicht · CSV ({} Bytes)", file->size())));

  const auto can_export = [&] {
    return std::ranges::any_of(screen.all<Gtk::Button>(), [](const Gtk::Button* button) {
      return button->get_label() == "Exportieren" && button->get_sensitive();
    });
  };
  screen.choose("Typ:", "Abrechnungsübersicht");
  const std::pair<const char*, std::function<void()>> changes[] = {
      {"nothing", [] {}},
      {"the format", [&] { screen.choose("Format:", "PDF"); }},
      {"the kind", [&] { screen.choose("Typ:", "Patienten-Pflegeübersicht"); }},
      {"the period", [&] { screen.type("Von:", "2025-01-01"); }},
      {"the patient", [&] { screen.choose("Patient:", "Änne Adam (#1)"); }},
      {"the patient elsewhere", [&] { screen.state.set_current_patient_id(2); }}};
  for (const auto& [what, change] : changes) {
    generate();
    change();
    EXPECT_EQ(can_export(), &what < &changes[2].first) << what;
  }
  EXPECT_FALSE(screen.shows("Patient │ Änne")) << "under the name of another";

  screen.choose("Patient:", "Alle Patienten");
  EXPECT_EQ(screen.state.get_current_patient_id(), 2);
  generate();
  EXPECT_TRUE(screen.shows("Fehler:\nBitte einen Patienten auswählen."));
  EXPECT_FALSE(can_export());
  screen.type("Bis:", "31.3.2025");
  generate();
  EXPECT_TRUE(screen.shows("Fehler:\nBis: Bitte"));

  Gtk::DropDown& patient = *screen.all<Gtk::DropDown>().at(2);
  const auto chosen = [&] { return std::dynamic_pointer_cast<Gtk::StringObject>(patient.get_selected_item()); };
  screen.choose("Patient:", "Änne Adam (#1)");
  for (const char* of_everybody : {"Leistungskatalog (Zeitraum)", "Budgetübersicht"}) {
    screen.choose("Typ:", of_everybody);
    EXPECT_TRUE(chosen()->get_string() == "Alle Patienten" && !patient.get_sensitive()) << of_everybody;
  }
  screen.choose("Typ:", "Abrechnungsübersicht");
  EXPECT_TRUE(chosen()->get_string() == "Änne Adam (#1)" && patient.get_sensitive());
}

TEST_F(CareRecordPages, ShowTheNewestServicesAndSayWhatCannotBeRead) {
  for (int day = 1; day <= 6; ++day)
    db::execute(database,
                "INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by, "
                "created_at, updated_at) VALUES (2, 'Waschen', '2025-03-0' || ?1, 30, '', ?2, ?2)",
                day, "2025-03-01 08:00:00");
  database.exec(R"(INSERT INTO wound_records (patient_id, wound_type, wound_location, recorded_at, created_at,
    updated_at) VALUES (2, '', '', '', '', ''))");
  screen.open("patient_detail");
  EXPECT_TRUE(screen.shows("Letzte Leistungen (6)") && screen.shows("2025-03-06") && screen.shows("2025-03-02"));
  EXPECT_FALSE(screen.shows("2025-03-01"));
  EXPECT_TRUE(screen.shows("Datenbankfehler: Spalte 4 (width_cm)"));
  screen.click("Wunden");
  EXPECT_TRUE(screen.shows("Datenbankfehler: Spalte 4 (width_cm)"));
}
