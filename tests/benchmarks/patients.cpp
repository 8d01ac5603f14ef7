#include <fmt/format.h>

#include "benchmarks/benchmark.h"
#include "support/patients.h"

namespace benchmark {
namespace {

void fill_patients(SQLite::Database& database) {
  const std::string last_names[] = {"Müller", "Schmidt", "Schäfer", "O'Brien", "Groß", "Klein", "Yılmaz", "Zimmermann"};
  const std::string first_names[] = {"Anna", "Ingrid", "Käthe", "Karl-Heinz", "Otto"};
  const std::string insert = db::insert_into("patients", db::columns_of<models::patient::Patient>({"id"}));
  for (int number = 0; number < number_of_patients; ++number) {
    auto patient = support::full_patient(last_names[number % 8] + "-" + last_names[number / 8 % 8]);
    patient.first_name = first_names[number % 5];
    patient.phone = fmt::format("030 {:07}", number);
    patient.insurance_id = fmt::format("A{:09}", number);
    patient.care_level = fmt::to_string(2 + number % 4);
    patient.sync_token = fmt::format("pat-{:032x}", number);
    db::execute_with(database, insert, patient);
  }
}

void fill_services(SQLite::Database& database) {
  database.exec(R"(INSERT INTO app_config VALUES ('lk_punktwert', '0,0975');
    INSERT INTO service_types (name, category, lk_code)
    VALUES ('Kleine Körperpflege', 'SGB XI', '1'), ('Betreuung', 'SGB XI', NULL))");
  db::execute(database, numbers(number_of_patients * number_of_months * 8) + R"(
    INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by, description,
      created_at, updated_at, billing_category)
    SELECT 1 + n % ?1, iif(n / ?1 % 2, 'Betreuung', 'Kleine Körperpflege'),
      date('now', 'localtime', 'start of month', (n / ?1 / 8 - ?2) || ' months', (n / ?1 % 8 * 3) || ' days'), 30,
      'Maria Muster', 'Ohne Besonderheiten.', '2024-01-01 08:00:00', '2024-01-01 08:00:00', 'SGB XI' FROM numbers)",
              number_of_patients, number_of_months);
}

void search_and_scroll(support::Screen& screen) {
  screen.open("patients");
  Gtk::Entry& search = *screen.all<Gtk::Entry>().front();
  for (const char* text : {"M", "Groß-Klein", ""})
    held(fmt::format("patients: search for \"{}\"", text), [&] { search.set_text(text); });
  const auto scroll = screen.all<Gtk::ScrolledWindow>().back()->get_vadjustment();
  held("patients: scrolling by a page", [&] { scroll->set_value(scroll->get_value() + 700); });
}

const bool patients = add({"patients", 0, fill_patients, search_and_scroll});
const bool services = add({"services", 1, fill_services});

}  // namespace
}  // namespace benchmark
