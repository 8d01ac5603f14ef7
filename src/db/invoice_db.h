#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "data_dir.h"
#include "db/billed.h"
#include "db/database.h"
#include "db/deferred_sync.h"
#include "models/invoice.h"

namespace db::invoice_db {

using models::invoice::Invoice;
using models::invoice::InvoiceItem;
using models::invoice::InvoiceName;
using models::invoice::InvoiceStatus;
using models::invoice::InvoiceSummary;

// What became of an invoice that was to bill only what is left.
struct Settled {
  std::int64_t id = 0;             // 0 where nothing was stored
  std::size_t beyond_the_cap = 0;  // lines for which no cent of the cap was left
};

// The invoices and their lines. Lists come newest first and without lines; one invoice that cannot be read fails its
// whole list.
class InvoiceDb {
 public:
  static Result<InvoiceDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<std::vector<Invoice>> get_all(const std::optional<std::string>& category = {}) const;
  Result<std::vector<Invoice>> get_by_patient(std::int64_t patient_id) const;
  // Those made on that day or later, whatever period they bill.
  Result<std::vector<Invoice>> get_invoices_for_patient_since(std::int64_t patient_id, base::dates::Date since) const;
  // Those whose period begins in that month.
  Result<std::vector<InvoiceSummary>> get_for_month(const std::string& category, date::year_month month) const;

  // Every invoice, to choose from.
  Result<std::vector<InvoiceName>> get_names() const;

  Result<std::optional<Invoice>> get_by_id(std::int64_t id) const;
  Result<std::optional<Invoice>> get_with_items(std::int64_t id) const;
  Result<std::vector<InvoiceItem>> get_items_for_invoice(std::int64_t invoice_id) const;

  // Stores the invoice with all its lines, or nothing; one without a number gets the next. The id of the new invoice.
  Result<std::int64_t> insert(Invoice invoice);
  // Stores what is left of the invoice: no line whose service stands on another one, and no more in total than the
  // patient's other invoices of that category and month leave of the cap, and nothing of a month that is full. All are
  // settled in the transaction that stores it, whoever else bills at the same time.
  Result<Settled> insert_unbilled(Invoice invoice, std::optional<double> monthly_cap);
  // What the standing invoices of that category ask for the month in which the day lies, and of everybody for each.
  Result<double> get_total_of_month(std::int64_t patient_id, const std::string& category, base::dates::Date day) const;
  Result<billed::MonthTotals> get_totals_by_month(const std::string& category) const;
  // To whom the last invoice of that category went that bills a period from before the day, for each patient who had
  // one with an insurer's name. Where somebody had none, the last one under the other of SGB V and SGB XI counts.
  Result<std::unordered_map<std::int64_t, std::string>> get_last_insurers(const std::string& category,
                                                                          base::dates::Date day) const;
  // As `billed::is_full`.
  Result<bool> is_full(std::int64_t patient_id, const std::string& category, base::dates::Date day) const;
  // False, and nothing changes, when the invoice is not in the status `from` any more.
  Result<bool> set_status(std::int64_t id, InvoiceStatus from, InvoiceStatus to);

  // Debits the lines of a paid invoice from the patient's budgets, and credits them again. Both may be repeated.
  Result<> finalize_budget_deduction(const Invoice& invoice);
  Result<> cancel_budget_deduction(const Invoice& invoice);

  void defer_sync() { deferred_sync::begin(*connection_); }
  Result<> sync();

 private:
  explicit InvoiceDb(Connection connection) : connection_(std::move(connection)) {}

  std::int64_t store(Invoice invoice);

  Connection connection_;
};

// The number of the next invoice, which no invoice ever had, not even a deleted one. Ask inside the `db::Transaction`
// that inserts the invoice: its lock is what keeps another program from taking the same.
Result<std::string> next_invoice_number(SQLite::Database& connection, base::dates::Date period_start);

}  // namespace db::invoice_db
