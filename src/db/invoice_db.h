#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "db/deferred_sync.h"
#include "models/invoice.h"

namespace db::invoice_db {

using models::invoice::Invoice;
using models::invoice::InvoiceItem;
using models::invoice::InvoiceStatus;
using models::invoice::InvoiceSummary;

// The invoices and their lines. Lists come newest first and without lines; one invoice that cannot be read fails its
// whole list.
class InvoiceDb {
 public:
  static Result<InvoiceDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<std::vector<Invoice>> get_all(const std::optional<std::string>& category = {}) const;
  Result<std::vector<Invoice>> get_by_patient(std::int64_t patient_id) const;
  // Those made on that day or later, whatever period they bill.
  Result<std::vector<Invoice>> get_invoices_for_patient_since(std::int64_t patient_id, base::dates::Date since) const;
  // Those whose period lies between the first of that month and the first of the next, both included.
  Result<std::vector<InvoiceSummary>> get_for_month(const std::string& category, date::year_month month) const;

  // The id and the number of every invoice, to choose from.
  Result<std::vector<std::pair<std::int64_t, std::string>>> get_numbers() const;

  Result<std::optional<Invoice>> get_by_id(std::int64_t id) const;
  Result<std::optional<Invoice>> get_with_items(std::int64_t id) const;
  Result<std::vector<InvoiceItem>> get_items_for_invoice(std::int64_t invoice_id) const;

  // Stores the invoice with all its lines, or nothing; one without a number gets the next. The id of the new invoice.
  Result<std::int64_t> insert(Invoice invoice);
  // False, and nothing changes, when the invoice is not in the status `from` any more.
  Result<bool> set_status(std::int64_t id, InvoiceStatus from, InvoiceStatus to);

  // Debits the lines of a paid invoice from the patient's budgets, and credits them again. Both may be repeated.
  Result<> finalize_budget_deduction(const Invoice& invoice);
  Result<> cancel_budget_deduction(const Invoice& invoice);

  void defer_sync() { deferred_sync::begin(*connection_); }
  Result<> sync();

 private:
  explicit InvoiceDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

// The number of the next invoice, which no invoice ever had, not even a deleted one. Ask inside the `db::Transaction`
// that inserts the invoice: its lock is what keeps another program from taking the same.
Result<std::string> next_invoice_number(SQLite::Database& connection, base::dates::Date period_start);

}  // namespace db::invoice_db
