#include "business/billing/budget.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <set>

#include "db/budget_db.h"
#include "db/invoice_db.h"
#include "db/patient_db.h"
#include "db/with_store.h"

namespace business::budget {
namespace {

using base::prefixed;
using base::take;
using db::budget_db::BudgetDb;
using db::invoice_db::InvoiceDb;
using namespace models::budget;

// Like `db::with_store`, but it tells a store that does not open from work that fails.
template <class Store, class Method, class... Arguments>
auto ask(const char* failed, Method Store::*method, const Arguments&... arguments) {
  return prefixed("Datenbankfehler: ", Store::open()).and_then([&](Store store) {
    return prefixed(failed, (store.*method)(arguments...));
  });
}

struct Invoiced {
  double total = 0;
  std::set<date::year_month> months;

  void add(const models::invoice::Invoice& invoice) {
    total += invoice.total_amount;
    const Date first = invoice.period_start, last = invoice.last_day();
    for (auto month = first.year() / first.month(); month <= last.year() / last.month(); month += date::months(1))
      months.insert(month);
  }
  double monthly() const { return months.empty() ? 0 : total / static_cast<double>(months.size()); }
};

BudgetProjection project(const Budget& budget, double monthly, Date today) {
  const double daily = monthly / 30;
  const int days_left = std::max(1, base::dates::days_between(today, budget.period_end));
  const double usage = budget.used_amount + days_left * daily;
  BudgetProjection projection{.patient_id = budget.patient_id,
                              .billing_category = budget.billing_category,
                              .monthly_average = monthly,
                              .projected_usage = usage,
                              .projected_balance = budget.limit_amount - usage,
                              .will_exceed = usage > budget.limit_amount};
  if (daily > 0 && budget.balance > 0) {
    constexpr auto longest = std::numeric_limits<std::int64_t>::max();
    const double days = std::ceil(budget.balance / daily);
    projection.days_until_exhausted = days < static_cast<double>(longest) ? static_cast<std::int64_t>(days) : longest;
  }
  return projection;
}

}  // namespace

Result<std::vector<Budget>> BudgetEngine::get_budgets_of_year(int year, const std::optional<std::string>& category) {
  return db::attempt([&] {
    auto budgets = take(ask("Fehler beim Laden der Budgets: ", &BudgetDb::get_budgets_of_year, year, category));
    const auto namesakes = take(db::with_store(&db::patient_db::PatientDb::namesakes));
    for (Budget& budget : budgets) budget.patient_name = namesakes.told_apart(budget.patient_name, budget.patient_id);
    return budgets;
  });
}

Result<std::vector<BudgetTransaction>> BudgetEngine::get_transactions(std::int64_t patient_id, std::int64_t most) {
  return ask("Fehler beim Laden der Transaktionen: ", &BudgetDb::get_transactions, patient_id, most);
}

Result<> BudgetEngine::set_budget_limit(std::int64_t patient_id, const std::string& category, Date period_start,
                                        Date period_end, double limit_amount, const std::string& notes,
                                        const std::optional<BudgetLimit>& read) {
  return ask("Fehler beim Setzen des Budgetlimits: ", &BudgetDb::set_limit, patient_id, category, period_start,
             period_end, limit_amount, notes, read)
      .map([](std::int64_t) {});
}

Result<std::size_t> BudgetEngine::recompute_from_invoices(int year) {
  return ask("Fehler beim Neuberechnen: ", &BudgetDb::recompute_from_invoices, year);
}

Result<std::vector<BudgetAlert>> BudgetEngine::generate_alerts() {
  return ask("Fehler beim Generieren der Benachrichtigungen: ", &BudgetDb::generate_alerts);
}

Result<std::vector<BudgetAlert>> BudgetEngine::get_unacknowledged_alerts() {
  return ask("Fehler beim Laden der Benachrichtigungen: ", &BudgetDb::get_unacknowledged_alerts);
}

Result<> BudgetEngine::acknowledge_alert(std::int64_t id) {
  return ask("Fehler beim Bestätigen: ", &BudgetDb::acknowledge_alert, id);
}

Result<std::vector<BudgetProjection>> BudgetEngine::compute_projections(std::int64_t patient_id, Date today) {
  return db::attempt([&] {
    const auto budgets = take(ask("Fehler beim Laden: ", &BudgetDb::get_all_budgets_for_patient, patient_id));
    std::map<std::string, Invoiced> invoiced;
    for (const auto& invoice :
         take(ask("Fehler beim Laden der Rechnungen: ", &InvoiceDb::get_invoices_for_patient_since, patient_id,
                  base::dates::days_after(today, -90))))
      if (models::invoice::stands(invoice)) invoiced[invoice.category].add(invoice);
    std::vector<BudgetProjection> projections;
    for (const Budget& budget : budgets)
      if (budget.limit_amount > 0 && budget.period_end >= today)
        projections.push_back(project(budget, invoiced[budget.billing_category].monthly(), today));
    return projections;
  });
}

}  // namespace business::budget
