#include <fmt/format.h>

#include "benchmarks/benchmark.h"
#include "business/billing/billing_run.h"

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
    SELECT id, first_name || ' ' || last_name, 'AOK', strftime('INV-%Y-%m-', start) || printf('%04d', n + 1), 'SGB V',
      iif(n / ?1 < ?2 - 2, 'bezahlt', 'gesendet'), start, date(start, '+1 month'), 120, 8, datetime(start), datetime(start)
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

void measure(support::Screen& screen) {
  forget_what_was_billed(screen);
  std::stop_source half;
  const auto stop_halfway = [&](std::size_t done, std::size_t total) {
    if (2 * done >= total) half.request_stop();
  };
  using business::billing_run::bill_month;
  time("billing: a month, 2,500 invoices", [&] {
    base::take(bill_month("SGB XI", months_ago(3), {stop_halfway, half.get_token()}));
  });
  time("billing: a month, 5,000 invoices", [] { base::take(bill_month("SGB XI", months_ago(2))); });

  screen.open("billing");
  screen.type("Monat (1-12)", fmt::to_string(static_cast<unsigned>(months_ago(1).month())));
  screen.type("Jahr", fmt::to_string(static_cast<int>(months_ago(1).year())));
  const auto press = [&](const std::string& page, const std::string& label) {
    const auto buttons = screen.all<Gtk::Button>();
    Gtk::Button* button = *std::ranges::find(buttons, label, [](auto* one) { return one->get_label().raw(); });
    held(page + ": " + label, [&] { g_signal_emit_by_name(button->gobj(), "clicked"); });
  };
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
