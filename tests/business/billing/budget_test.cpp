#include "business/billing/budget.h"

#include <gtest/gtest.h>

#include "business/billing/budget_texts.h"
#include "support/invoices.h"

using namespace date::literals;
using base::take;
using business::budget::BudgetEngine;

TEST(BudgetEngine, ProjectsTheLastNinetyDaysToTheEndOfThePeriod) {
  support::Practice practice;
  const auto eva = practice.add(support::patient("Alt"));
  practice.add_invoice(eva, "2025-09", "SGB XI", {5000});
  for (const auto& [month, amount] : {std::pair{"2020-01", 600}, {"2020-01", 100}, {"2020-02", 200}, {"2020-02", 200}})
    practice.add_invoice(eva, month, "SGB XI", {static_cast<double>(amount)});
  practice.run(R"(
    UPDATE invoices SET created_at = iif(id > 1, '2025-09-12 00:00:00', '2025-09-11 23:59:59');
    UPDATE invoices SET status = 'storniert' WHERE id = 5;  -- and its month was billed again
    INSERT INTO budgets VALUES (1, 'SGB XI', '2025-01-01', '2025-12-31', 700, 500, 200, ''),
                               (1, 'SGB XI', '2024-01-01', '2024-12-31', 500, 500, 0, ''),
                               (1, 'SGB XI §45b', '2023-01-01', '2025-12-31', 100, 5, 95, ''),
                               (1, 'Privat', '2025-01-01', '2025-12-31', 0, 5, -5, ''))");
  std::string projected;
  for (const auto& one : take(BudgetEngine::compute_projections(eva, 2025_y / 12 / 11)))
    projected += fmt::format("{} {} {} {} {}; ", one.monthly_average, one.projected_usage, one.projected_balance,
                             one.will_exceed, one.days_until_exhausted.value_or(-1));
  EXPECT_EQ(projected, "450 800 -100 true 14; 0 5 95 false -1; ");
}

TEST(BudgetEngine, TellsAStoreThatDoesNotOpenFromWorkThatFails) {
  const support::Practice practice;
  EXPECT_EQ(BudgetEngine::set_budget_limit(99, "SGB V", 2025_y / 1 / 1, 2025_y / 12 / 31, 1, "").error().text,
            "Fehler beim Setzen des Budgetlimits: FOREIGN KEY constraint failed");
  setenv("KESTROWANDELIN_DB", "/nowhere/at/all.db", 1);
  EXPECT_TRUE(BudgetEngine::generate_alerts().error().text.starts_with("Datenbankfehler: "));
}

TEST(BudgetTexts, WarnMoreUrgentlyTheNearerTheEnd) {
  using models::budget::BudgetProjection;
  const std::vector<BudgetProjection> projections = {{1, "SGB XI", 300, 1200, -200, true, 29},
                                                     {1, "SGB V", 9, 800, 200, false, 30},
                                                     {1, "Privat", 9, 1, 1, false, 60}};
  std::string told;
  for (const auto& [text, color] : business::budget_texts::outlook(projections))
    told += text + (color ? color : "") + "\n";
  EXPECT_TRUE(told.starts_with(R"(! SGB XI (aktueller Monatsdurchschnitt)
  ∅ monatlich: 300.00 €
  Prognose: 1200.00 € / 1000.00 €
  Voraussichtlicher Saldo: -200.00 €
  Voraussichtliche Erschöpfung in 29 Tagenred
  ! Budget wird voraussichtlich überschritten!

✓ SGB V)"))
      << told;
  for (const char* part : {"800.00 € / 1000.00 €", "30 Tagenorange\n\n", "60 Tagengreen"})
    EXPECT_NE(told.find(part), told.npos) << part;
}

TEST(BudgetEngine, ABudgetUsedToTheCentIsExhaustedHoweverItsAmountsAddUp) {
  support::Practice practice;
  const auto eva = practice.add(support::patient("Alt"));
  const date::year year = base::dates::today().year();
  take(BudgetEngine::set_budget_limit(eva, "SGB XI", year / 1 / 1, year / 12 / 31, 131, ""));
  practice.run("UPDATE budgets SET used_amount = 13.04 + 13.04 + 13.04 + 13.04 + 13.04 + 13.04 + 52.76");
  ASSERT_EQ(practice.rows("SELECT used_amount < limit_amount FROM budgets"), "1");
  EXPECT_EQ(take(BudgetEngine::generate_alerts()).at(0).alert_type, "exhausted_100");
}
