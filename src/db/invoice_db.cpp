#include "db/invoice_db.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"
#include "db/audit_db.h"
#include "db/budget_db.h"

namespace db::invoice_db {
namespace {

using base::numbers::whole_cents;
using budget_db::BudgetDb;

constexpr char schema[] = R"(
CREATE TABLE IF NOT EXISTS invoices (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    patient_name TEXT NOT NULL,
    patient_insurance TEXT NOT NULL DEFAULT '',
    invoice_number TEXT NOT NULL UNIQUE,
    category TEXT NOT NULL DEFAULT 'Privat',
    status TEXT NOT NULL DEFAULT 'geplant',
    period_start TEXT NOT NULL,
    period_end TEXT NOT NULL,
    total_amount REAL NOT NULL DEFAULT 0.0,
    item_count INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);
CREATE TABLE IF NOT EXISTS invoice_items (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    invoice_id INTEGER NOT NULL,
    care_service_id INTEGER NOT NULL,
    service_type TEXT NOT NULL,
    service_date TEXT NOT NULL,
    duration_minutes INTEGER NOT NULL DEFAULT 0,
    billing_category TEXT NOT NULL DEFAULT 'Privat',
    rate_per_minute REAL NOT NULL DEFAULT 0.0,
    amount REAL NOT NULL DEFAULT 0.0,
    FOREIGN KEY (invoice_id) REFERENCES invoices(id) ON DELETE CASCADE,
    FOREIGN KEY (care_service_id) REFERENCES care_services(id)
);
CREATE INDEX IF NOT EXISTS invoices_by_period ON invoices (category, period_start);
DROP INDEX IF EXISTS invoices_by_patient;
CREATE INDEX IF NOT EXISTS invoices_by_patient_and_period ON invoices (patient_id, category, period_start);
CREATE INDEX IF NOT EXISTS invoice_items_by_invoice ON invoice_items (invoice_id);
DROP INDEX IF EXISTS invoice_items_by_service;
CREATE INDEX IF NOT EXISTS invoice_items_billing_service ON invoice_items (care_service_id, invoice_id);
CREATE INDEX IF NOT EXISTS invoices_cancelled ON invoices (id) WHERE status = 'storniert';)";

template <class Record, class... Values>
Result<std::vector<Record>> newest_first(SQLite::Database& connection, const char* condition, const Values&... values) {
  return attempt([&] {
    const std::string sql = fmt::format("SELECT {} FROM invoices WHERE {} ORDER BY created_at DESC, id DESC",
                                        fmt::join(columns_of<Record>(), ", "), condition);
    return read_all<Record>(query(connection, sql, values...));
  });
}

// What debiting and crediting share: the lines, the budgets, and the name of each step that may fail.
Result<> book(const InvoiceDb& invoices, const std::string& file, Invoice invoice,
              Result<> (BudgetDb::*booking)(const Invoice&), const char* failed) {
  return attempt([&] {
    invoice.items = take(invoices.get_items_for_invoice(invoice.id), "Rechnungspositionen nicht ladbar: ");
    BudgetDb budgets = take(BudgetDb::open(file), "Budget-DB nicht öffnbar: ");
    take((budgets.*booking)(invoice), failed);
  });
}

}  // namespace

Result<InvoiceDb> InvoiceDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    InvoiceDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    add_missing_column(*store.connection_, "invoice_items", "service_type_id INTEGER");
    add_missing_column(*store.connection_, "invoice_items", "catalog_price_id INTEGER");
    return store;
  });
}

Result<std::vector<Invoice>> InvoiceDb::get_all(const std::optional<std::string>& category) const {
  return category ? newest_first<Invoice>(*connection_, "category = ?1", *category)
                  : newest_first<Invoice>(*connection_, "true");
}

Result<std::vector<Invoice>> InvoiceDb::get_by_patient(std::int64_t patient_id) const {
  return newest_first<Invoice>(*connection_, "patient_id = ?1", patient_id);
}

Result<std::vector<Invoice>> InvoiceDb::get_invoices_for_patient_since(std::int64_t patient_id,
                                                                       base::dates::Date since) const {
  return newest_first<Invoice>(*connection_, "patient_id = ?1 AND created_at >= ?2", patient_id, since);
}

Result<std::vector<InvoiceSummary>> InvoiceDb::get_for_month(const std::string& category,
                                                             date::year_month month) const {
  return newest_first<InvoiceSummary>(*connection_, "category = ?1 AND period_start >= ?2 AND period_start < ?3",
                                      category, month / 1, (month + date::months(1)) / 1);
}

Result<std::vector<InvoiceName>> InvoiceDb::get_names() const {
  return newest_first<InvoiceName>(*connection_, "true");
}

Result<std::optional<Invoice>> InvoiceDb::get_by_id(std::int64_t id) const {
  return attempt([&] { return read_first<Invoice>(query(*connection_, "SELECT * FROM invoices WHERE id = ?1", id)); });
}

Result<std::optional<Invoice>> InvoiceDb::get_with_items(std::int64_t id) const {
  return attempt([&] {
    auto invoice = take(get_by_id(id));
    if (invoice) invoice->items = take(get_items_for_invoice(id));
    return invoice;
  });
}

Result<std::vector<InvoiceItem>> InvoiceDb::get_items_for_invoice(std::int64_t invoice_id) const {
  return attempt([&] {
    return read_all<InvoiceItem>(
        query(*connection_, "SELECT * FROM invoice_items WHERE invoice_id = ?1 ORDER BY id", invoice_id));
  });
}

// Inside the transaction that the caller began.
std::int64_t InvoiceDb::store(Invoice invoice) {
  static const std::string header = insert_into("invoices", columns_of<Invoice>({"id"}));
  static const std::string line = insert_into("invoice_items", columns_of<InvoiceItem>({"id"}));
  if (invoice.invoice_number.empty())
    invoice.invoice_number = take(next_invoice_number(*connection_, invoice.period_start));
  execute_with(*connection_, header, invoice);
  const std::int64_t id = connection_->getLastInsertRowid();
  for (InvoiceItem& item : invoice.items) {
    item.invoice_id = id;
    execute_with(*connection_, line, item);
  }
  return id;
}

Result<std::int64_t> InvoiceDb::insert(Invoice invoice) {
  return attempt([&] {
    Transaction whole(*connection_);
    const std::int64_t id = store(std::move(invoice));
    whole.commit();
    return id;
  });
}

Result<Settled> InvoiceDb::insert_unbilled(Invoice invoice, std::optional<double> monthly_cap) {
  return attempt([&]() -> Settled {
    Transaction whole(*connection_);
    billed::drop_billed_lines(*connection_, invoice);
    if (invoice.items.empty()) return {};
    invoice.item_count = static_cast<std::int32_t>(invoice.items.size());
    invoice.total_amount = whole_cents(invoice.sum_of_items());
    const double before =
        billed::total_of_month(*connection_, invoice.patient_id, invoice.category, invoice.period_start);
    if (before > 0 && billed::is_full(*connection_, invoice.patient_id, invoice.category, invoice.period_start))
      return {.beyond_the_cap = invoice.items.size()};
    if (monthly_cap) {
      const double left = whole_cents(*monthly_cap - before);
      if (left <= 0) return {.beyond_the_cap = invoice.items.size()};
      invoice.total_amount = std::min(invoice.total_amount, left);
    }
    const std::int64_t id = store(std::move(invoice));
    whole.commit();
    return {.id = id};
  });
}

Result<double> InvoiceDb::get_total_of_month(std::int64_t patient_id, const std::string& category,
                                             base::dates::Date day) const {
  return attempt([&] { return billed::total_of_month(*connection_, patient_id, category, day); });
}

Result<billed::MonthTotals> InvoiceDb::get_totals_by_month(const std::string& category) const {
  return attempt([&] { return billed::totals_by_month(*connection_, category); });
}

Result<std::unordered_map<std::int64_t, std::string>> InvoiceDb::get_last_insurers(const std::string& category,
                                                                                   base::dates::Date day) const {
  return attempt([&] {
    // One after the other, so that the index leads to each: sorting both together reads everybody's invoices.
    const auto last = [](const char* of) {
      return fmt::format(R"((SELECT id FROM invoices
          WHERE patient_id = patients.id AND category = {} AND period_start < ?2 AND status <> 'storniert'
          AND trim(patient_insurance) <> '' ORDER BY period_start DESC, id DESC LIMIT 1))",
                         of);
    };
    SQLite::Statement rows =
        query(*connection_,
              "SELECT patient_id, patient_insurance FROM patients JOIN invoices ON invoices.id = ifnull(" + last("?1") +
                  ", " + last("iif(?1 = 'SGB V', 'SGB XI', 'SGB V')") + ")",
              category, day);
    std::unordered_map<std::int64_t, std::string> insurers;
    while (rows.executeStep()) insurers.emplace(value_at<std::int64_t>(rows, 0), value_at<std::string>(rows, 1));
    return insurers;
  });
}

Result<bool> InvoiceDb::is_full(std::int64_t patient_id, const std::string& category, base::dates::Date day) const {
  return attempt([&] { return billed::is_full(*connection_, patient_id, category, day); });
}

Result<bool> InvoiceDb::set_status(std::int64_t id, InvoiceStatus from, InvoiceStatus to) {
  return attempt([&] {
    Transaction undisturbed(*connection_);
    const auto stored = take(get_by_id(id));
    if (!stored || stored->status != from) return false;
    execute(*connection_, "UPDATE invoices SET status = ?1, updated_at = ?2 WHERE id = ?3", to, base::dates::now(), id);
    undisturbed.commit();
    return true;
  });
}

Result<> InvoiceDb::finalize_budget_deduction(const Invoice& invoice) {
  auto booked = book(*this, connection_->getFilename(), invoice, &BudgetDb::debit, "Budget-Abzug fehlgeschlagen: ");
  if (booked)
    log_audit("budget_deducted", "invoice", invoice.id, "system", {},
              fmt::format("Rechnungsbetrag {:.2f} € vom Budget abgezogen", invoice.total_amount));
  return booked;
}

Result<> InvoiceDb::cancel_budget_deduction(const Invoice& invoice) {
  auto booked =
      book(*this, connection_->getFilename(), invoice, &BudgetDb::credit, "Budget-Rückrechnung fehlgeschlagen: ");
  if (booked)
    log_audit("budget_reversed", "invoice", invoice.id, "system", {},
              fmt::format("Rechnungsabzug {:.2f} € zurückgenommen", invoice.total_amount));
  return booked;
}

Result<> InvoiceDb::sync() {
  return attempt([&] { deferred_sync::catch_up(*connection_); });
}

Result<std::string> next_invoice_number(SQLite::Database& connection, base::dates::Date period_start) {
  return attempt([&] {
    SQLite::Statement highest = query(connection, R"(SELECT max(
        ifnull((SELECT seq FROM sqlite_sequence WHERE name = 'invoices'), 0),
        ifnull((SELECT max(id) FROM invoices), 0)))");
    highest.executeStep();
    // An approved proposal may bring a number of its own, and that may be the one whose turn it is.
    for (std::int64_t sequence = value_at<std::int64_t>(highest, 0) + 1;; ++sequence) {
      std::string number = Invoice::format_invoice_number(sequence, static_cast<int>(period_start.year()),
                                                          static_cast<unsigned>(period_start.month()));
      if (!query(connection, "SELECT 1 FROM invoices WHERE invoice_number = ?1", number).executeStep()) return number;
    }
  });
}

}  // namespace db::invoice_db
