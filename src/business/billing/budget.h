#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "models/budget.h"

namespace business::budget {

using base::Result;
using base::dates::Date;

// The budgets as the monitor sees them: each call opens the store, and its error says what was being done.
struct BudgetEngine {
  // Those whose period touches the year, of one category or of all.
  static Result<std::vector<models::budget::Budget>> get_budgets_of_year(int year,
                                                                         const std::optional<std::string>& category);
  static Result<std::vector<models::budget::BudgetTransaction>> get_transactions(std::int64_t patient_id,
                                                                                 std::int64_t most);
  static Result<> set_budget_limit(std::int64_t patient_id, const std::string& category, Date period_start,
                                   Date period_end, double limit_amount, const std::string& notes,
                                   const std::optional<models::budget::BudgetLimit>& read = {});
  static Result<std::size_t> recompute_from_invoices(int year);

  static Result<std::vector<models::budget::BudgetAlert>> generate_alerts();
  static Result<std::vector<models::budget::BudgetAlert>> get_unacknowledged_alerts();
  static Result<> acknowledge_alert(std::int64_t id);

  // One for each of the patient's budgets that has a limit and is not over. The months that the invoices of the last 90
  // days bill make the average.
  static Result<std::vector<models::budget::BudgetProjection>> compute_projections(std::int64_t patient_id,
                                                                                   Date today = base::dates::today());
};

}  // namespace business::budget
