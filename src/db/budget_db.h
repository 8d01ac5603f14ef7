#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/budget.h"
#include "models/invoice.h"

namespace db::budget_db {

using base::dates::Date;
using models::budget::Budget;
using models::budget::BudgetAlert;
using models::budget::BudgetLimit;
using models::budget::BudgetTransaction;

// The patients' budgets, with the limits that were set, the ledger of every booking and the alerts. A budget is known
// by its patient, the exact text of its category and its first day. A date that cannot be read is 1 January 1970.
class BudgetDb {
 public:
  static Result<BudgetDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Without the patient's name; the latest period first.
  Result<std::optional<Budget>> get_budget(std::int64_t patient_id, const std::string& category,
                                           Date period_start) const;
  Result<std::vector<Budget>> get_all_budgets_for_patient(std::int64_t patient_id) const;
  // With the patient's name; what changed last first.
  Result<std::vector<Budget>> get_all_budgets() const;
  Result<std::vector<Budget>> get_budgets_of_year(int year, const std::optional<std::string>& category) const;

  Result<std::optional<BudgetLimit>> get_limit_at(std::int64_t patient_id, const std::string& category, Date day) const;
  // Notes the limit and gives it to the period's budget, which keeps what was used. It replaces only the limit that was
  // read. The id of the limit.
  Result<std::int64_t> set_limit(std::int64_t patient_id, const std::string& category, Date period_start,
                                 Date period_end, double limit_amount, const std::string& notes,
                                 const std::optional<BudgetLimit>& read = {});

  // Debits the invoice's lines from the budgets of its period's year, category by category, in place of what was
  // debited provisionally for its services; `credit` undoes both. Each is one transaction, and does nothing where the
  // ledger says that it has been done.
  Result<> debit(const models::invoice::Invoice& invoice);
  Result<> credit(const models::invoice::Invoice& invoice);
  // The patient's newest ledger rows, of all categories.
  Result<std::vector<BudgetTransaction>> get_transactions(std::int64_t patient_id, std::int64_t most) const;

  // Sets what is used of the year's budgets to the totals of their paid invoices, past the ledger. Budgets without a
  // paid invoice stay as they are. The number of budgets written.
  Result<std::size_t> recompute_from_invoices(int year);

  // A new alert for every budget of which 70 % or more is used, whether it has one already or not.
  Result<std::vector<BudgetAlert>> generate_alerts();
  Result<std::vector<BudgetAlert>> get_unacknowledged_alerts() const;  // newest first
  Result<> acknowledge_alert(std::int64_t id);

 private:
  explicit BudgetDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::budget_db
