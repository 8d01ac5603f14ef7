#include "business/billing/budget_texts.h"

#include <fmt/format.h>

namespace business::budget_texts {

using models::budget::BudgetProjection;
using models::budget::BudgetTransaction;

std::string history(const base::Result<std::vector<BudgetTransaction>>& transactions) {
  if (!transactions) return "Fehler beim Laden der Transaktionen.";
  if (transactions->empty()) return "Keine Transaktionen gefunden.";
  std::string text;
  for (const BudgetTransaction& one : *transactions)
    text += fmt::format("{} │ {:>+8.2f}€ │ {:<30} │ {}\n", base::dates::shown(one.timestamp), one.amount_change,
                        one.reason, one.reference_type);
  return text;
}

std::vector<Line> outlook(const base::Result<std::vector<BudgetProjection>>& projections) {
  if (!projections) return {{"Fehler beim Berechnen der Prognose."}};
  if (projections->empty()) return {{"Keine ausreichenden Daten für eine Prognose vorhanden."}};
  std::vector<Line> lines;
  for (const BudgetProjection& one : *projections) {
    lines.push_back(
        {fmt::format("{} {} (aktueller Monatsdurchschnitt)", one.will_exceed ? "!" : "✓", one.billing_category)});
    lines.push_back({fmt::format("  ∅ monatlich: {:.2f} €", one.monthly_average)});
    lines.push_back({fmt::format("  Prognose: {:.2f} € / {:.2f} €", one.projected_usage,
                                 one.projected_usage + one.projected_balance)});
    lines.push_back({fmt::format("  Voraussichtlicher Saldo: {:.2f} €", one.projected_balance)});
    if (const auto days = one.days_until_exhausted)
      lines.push_back({fmt::format("  Voraussichtliche Erschöpfung in {} Tagen", *days), *days < 30   ? "red"
                                                                                         : *days < 60 ? "orange"
                                                                                                      : "green"});
    if (one.will_exceed) lines.push_back({"  ! Budget wird voraussichtlich überschritten!"});
    lines.emplace_back();
  }
  return lines;
}

}  // namespace business::budget_texts
