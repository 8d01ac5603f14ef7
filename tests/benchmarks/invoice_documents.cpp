#include "business/billing/invoice_documents.h"

#include "benchmarks/benchmark.h"

namespace benchmark {
namespace {

// 1,000 private invoices, each for a month of daily visits.
void fill(SQLite::Database& database) {
  database.exec(numbers(1000) + R"(
    INSERT INTO invoices (patient_id, patient_name, patient_insurance, invoice_number, category, status, period_start,
      period_end, total_amount, item_count, created_at, updated_at)
    SELECT id, first_name || ' ' || last_name, 'Selbstzahler', 'PRIVAT-' || id, 'Privat', 'bezahlt', '2024-06-01',
      '2024-07-01', 450, 30, '2024-07-01 08:00:00', '2024-07-01 08:00:00' FROM numbers JOIN patients ON id = n + 1)");
  database.exec(numbers(30) + R"(
    INSERT INTO invoice_items (invoice_id, care_service_id, service_type, service_date, duration_minutes,
      billing_category, rate_per_minute, amount)
    SELECT id, patient_id, 'Betreuung', date(period_start, n || ' days'), 30, category, 0.5, 15
    FROM invoices, numbers WHERE invoice_number LIKE 'PRIVAT-%' ORDER BY id, n)");
}

void measure(support::Screen& screen) {
  screen.open("billing");
  screen.click("Privat");
  time("documents: 1,000 invoices as PDF", [] { press("documents", "Alle als PDF exportieren"); });
  screen.click("OK");
  time("documents: DATEV, 100,000 invoices", [] { business::invoice_documents::export_datev("SGB V"); });
}

const bool added = add({.name = "documents", .fill = fill, .measure = measure});

}  // namespace
}  // namespace benchmark
