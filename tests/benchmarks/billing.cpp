#include <fmt/format.h>

#include "benchmarks/benchmark.h"
#include "business/billing/billing_run.h"
#include "db/all_stores.h"

namespace benchmark {
namespace {

constexpr int billed_months = 20;

date::year_month months_ago(int months) {
  const auto today = base::dates::today();
  return today.year() / today.month() - date::months(months);
}

// 100,000 invoices up to the current month, with 8 lines each for the last; two budgets a patient and year.
void fill(SQLite::Database& database) {
  db::execute(database, numbers(number_of_patients * billed_months) + R"(
    INSERT INTO invoices (patient_id, patient_name, patient_insurance, invoice_number, category, status, period_start,
      period_end, total_amount, item_count, created_at, updated_at)
    SELECT id, first_name || ' ' || last_name, insurance_name,
      strftime('INV-%Y-%m-', start) || printf('%04d', n + 1), 'SGB V', iif(n / ?1 < ?2 - 2, 'bezahlt', 'gesendet'), start,
      date(start, '+1 month'), 120, 8, datetime(start), datetime(start)
    FROM (SELECT n, date('now', 'localtime', 'start of month', (n / ?1 + 1 - ?2) || ' months') AS start FROM numbers)
    JOIN patients ON id = 1 + n % ?1 ORDER BY n)",
              number_of_patients, billed_months);
  database.exec(numbers(8) + R"(
    INSERT INTO invoice_items (invoice_id, care_service_id, service_type, service_date, duration_minutes,
      billing_category, rate_per_minute, amount)
    SELECT id, patient_id, 'Betreuung', date(period_start, (n * 3) || ' days'), 30, category, 0.5, 15
    FROM invoices, numbers WHERE period_start = date('now', 'localtime', 'start of month') ORDER BY id, n)");
  database.exec(numbers(6) + R"(
    INSERT INTO budgets SELECT id, iif(n % 2, 'SGB V', 'SGB XI'), start, date(start, '+1 year', '-1 day'), 2000,
      id * 7 % 2100, 2000 - id * 7 % 2100, datetime(start, (id * 37 % 5000) || ' minutes')
    FROM patients, (SELECT n, date('now', 'localtime', 'start of year', (-n / 2) || ' years') AS start FROM numbers))");
}

void forget_what_was_billed(support::Screen& screen) {
  screen.folder.database().exec(R"(PRAGMA foreign_keys = ON; DELETE FROM invoices WHERE category = 'SGB XI';
    DELETE FROM audit_log WHERE action = 'invoice_created'; DELETE FROM budget_alerts)");
}

void bill_a_month() {
  const auto outcome = base::take(business::billing_run::bill_month("SGB XI", months_ago(2)));
  if (outcome.made == 0 || !outcome.failures.empty()) throw base::Failure({outcome.text()});
}

void bill_it_again() {
  const auto outcome = base::take(business::billing_run::bill_month("SGB XI", months_ago(2)));
  if (outcome.made > 0 || !outcome.doubts.empty()) throw base::Failure({outcome.text()});
}

// How the time grows: practices of their own, alike in everything but the number of their patients.
void measure_practice_of(int patients, const std::filesystem::path& folder) {
  const std::string large = data_dir::db_path().string();
  setenv("KESTROWANDELIN_DB", (folder / fmt::format("{}.db", patients)).c_str(), 1);
  base::take(db::open_all_stores());
  const auto database = base::take(db::open_connection(data_dir::db_path()));
  db::execute(*database, "ATTACH ?1 AS large", large);
  database->exec(R"(INSERT INTO main.service_types SELECT * FROM large.service_types;
    INSERT INTO main.app_config SELECT * FROM large.app_config WHERE key = 'lk_punktwert')");
  db::execute(*database, numbers(patients) + R"(
    INSERT INTO main.patients (first_name, last_name, birth_date, insurance_name, care_level, created_at,
      updated_at)
    SELECT first_name, last_name, birth_date, insurance_name, care_level, created_at, updated_at
    FROM numbers JOIN large.patients ON id = 1 + n % ?1)",
              number_of_patients);
  db::execute(*database, R"(
    INSERT INTO main.care_services (patient_id, service_type, service_date, duration_minutes, performed_by, created_at,
      updated_at, billing_category)
    SELECT patient.id, service_type, service_date, duration_minutes, performed_by, model.created_at, model.updated_at,
      billing_category
    FROM large.care_services model, main.patients patient WHERE model.patient_id = 1 AND service_date >= ?1)",
              months_ago(3) / 1);
  time(fmt::format("billing: a month of {} patients", patients), bill_a_month);
  unsetenv("KESTROWANDELIN_DB");
}

void measure(support::Screen& screen) {
  forget_what_was_billed(screen);
  for (const int patients : {2500, 5000, 10000}) measure_practice_of(patients, screen.folder.path());
  time("billing: a month of the large practice", bill_a_month);
  time("billing: the same month again", bill_it_again);

  screen.open("billing");
  screen.type("Monat (1-12)", fmt::to_string(static_cast<unsigned>(months_ago(1).month())));
  screen.type("Jahr", fmt::to_string(static_cast<int>(months_ago(1).year())));
  screen.click("SGB XI");
  press("billing", "Neue Rechnung erstellen");
  screen.click("OK");

  screen.open("budget");
  for (const char* label : {"Alarme generieren", "Neu berechnen"}) {
    press("budget", label);
    screen.click("OK");
  }
  press("budget", "Aktualisieren");
  forget_what_was_billed(screen);
}

const bool added = add({"billing", 10, fill, measure});

}  // namespace
}  // namespace benchmark
