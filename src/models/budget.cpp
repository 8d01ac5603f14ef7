#include "models/budget.h"

#include <algorithm>

#include <fmt/format.h>

namespace models::budget {

BudgetStatus status_at(double used_share) {
  used_share += share_tolerance;
  if (used_share >= 1.0) return BudgetStatus::Exhausted;
  if (used_share >= 0.9) return BudgetStatus::Critical;
  return used_share >= 0.7 ? BudgetStatus::Warning : BudgetStatus::Healthy;
}

double Budget::usage_percent() const { return std::min(used_share(), 2.0) * 100; }
std::string Budget::formatted_usage() const { return fmt::format("{:.2f} € / {:.2f} €", used_amount, limit_amount); }
std::string Budget::formatted_percent() const { return fmt::format("{:.1f} %", usage_percent()); }

}  // namespace models::budget
