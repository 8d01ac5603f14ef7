#include <fmt/format.h>

#include "benchmarks/benchmark.h"
#include "models/sis.h"

namespace benchmark {
namespace {

// For every patient: three assessments, six goals, ten wound measurements, a hundred readings, twenty care reports.
void fill(SQLite::Database& database) {
  const auto insert = [&](int for_each, const std::string& into, const std::string& values) {
    database.exec(
        fmt::format("{}, rows(patient, day, time) AS (SELECT 1 + n % {}, date('now', (-n / {}) || ' days'), "
                    "datetime('now', (-n / {}) || ' days') FROM numbers) INSERT INTO {} SELECT patient, {} FROM rows",
                    numbers(number_of_patients * for_each), number_of_patients, number_of_patients, number_of_patients,
                    into, values));
  };
  std::string topics, assessed;
  for (const auto& topic : models::sis::topics) {
    topics += fmt::format("{}, ", topic.key);
    assessed += R"('{"level":"SupportNeeded","description":"Braucht morgens und abends Hilfe."}', )";
  }
  insert(3,
         "sis_records (patient_id, " + topics +
             "assessment_date, care_needs_level, care_plan, notes, recorded_at, created_at, updated_at)",
         assessed + "day, 'PG 3', 'Täglich mobilisieren.', '', time, time, time");
  insert(6, "care_plan_entries (patient_id, dimension, goal, measures, target_date)",
         "'mobility', 'Sturzfreiheit im Bad', 'Gehübungen', day");
  insert(10,
         "wound_records (patient_id, wound_type, wound_location, width_cm, length_cm, depth_cm, recorded_at, "
         "created_at, updated_at)",
         "'Dekubitus', 'Ferse', 2.5, 3, 0.5, time, time, time");
  insert(100,
         "vital_signs (patient_id, blood_pressure_systolic, blood_pressure_diastolic, heart_rate, pain_level, "
         "measured_at, created_at)",
         "110 + strftime('%d', day) * 2, 80, 72, 0, time, time");
  insert(20, "care_reports (patient_id, report_date, report_text)",
         "day, 'Ruhige Nacht, gut gegessen, keine Schmerzen.'");
  insert(2, "patient_contacts (patient_id, name, created_at)", "'Ute Muster', time");
  insert(1, "patient_absences (patient_id, from_date, to_date)", "date(day, '-90 days'), date(day, '-80 days')");
}

void measure(support::Screen& screen) {
  std::int64_t patient = 1;
  const auto turn = [&](const std::string& where) {
    held(where + ": another patient", [&] { screen.state.set_current_patient_id(++patient); });
  };
  screen.state.set_current_patient_id(patient);
  screen.open("patient_detail");
  Gtk::Notebook& tabs = *screen.all<Gtk::Notebook>().front();
  for (int tab = 0; tab < tabs.get_n_pages(); ++tab) {
    const std::string name = "record, " + tabs.get_tab_label_text(*tabs.get_nth_page(tab)).raw();
    tabs.set_current_page(tab);
    screen.finish_work();
    turn(name);
  }
  for (const char* page : {"sis", "wound", "vital_signs", "reports"}) {
    screen.open(page);
    turn(page);
  }

  screen.choose("Typ:", "Leistungskatalog (Zeitraum)");
  screen.choose("Format:", "CSV");
  screen.type("Von:", "");
  press("reports, all services", "Bericht generieren");
  press("reports, all services as CSV", "Exportieren");
  screen.state.set_current_patient_id(0);
}

const bool added = add({.name = "care", .fill = fill, .measure = measure});

}  // namespace
}  // namespace benchmark
