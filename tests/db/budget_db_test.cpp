#include "db/budget_db.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "support/invoices.h"

using namespace date::literals;
using namespace models::budget;
using base::take;
using db::budget_db::BudgetDb;

namespace {

struct BudgetStore : testing::Test {
  support::Practice practice;
  std::int64_t eva = practice.add(support::patient("Alt"));
  BudgetDb store = take(BudgetDb::open());

  void add_budget(const std::string& category, double limit, double used, std::int64_t patient = 1) {
    practice.run(fmt::format("INSERT INTO budgets VALUES ({}, '{}', '2025-01-01', '2025-12-31', {}, {}, {}, '')",
                             patient, category, limit, used, limit - used));
  }
  Budget budget(const std::string& category) { return take(store.get_budget(eva, category, 2025_y / 1 / 1)).value(); }
};

}  // namespace

TEST_F(BudgetStore, ALimitKeepsWhatWasUsedAndIsStoredWholeOrNotAtAll) {
  practice.run("ALTER TABLE budgets RENAME COLUMN balance TO Balance");  // other programs like capitals
  add_budget("SGB XI", 0, 300);
  EXPECT_EQ(store.set_limit(eva, "SGB XI", 2025_y / 1 / 1, 2025_y / 12 / 31, 1000, "erst"), 1);
  EXPECT_FALSE(store.set_limit(eva, "SGB XI", 2025_y / 1 / 1, 2025_y / 12 / 31, 200, "dann")) << "unseen";
  const auto first = take(store.get_limit_at(eva, "SGB XI", 2025_y / 1 / 1));
  EXPECT_EQ(store.set_limit(eva, "SGB XI", 2025_y / 1 / 1, 2025_y / 12 / 31, 200, "dann", first), 1);
  EXPECT_EQ(budget("SGB XI").balance, -100);
  EXPECT_EQ(take(store.get_limit_at(eva, "SGB XI", 2025_y / 12 / 31))->notes, "dann");
  EXPECT_FALSE(take(store.get_limit_at(eva, "SGB XI", 2026_y / 1 / 1)));
  EXPECT_EQ(store.set_limit(eva, "SGB XI", 2025_y / 1 / 1, 2025_y / 6 / 30, 500, ""), 2);
  EXPECT_EQ(budget("SGB XI").period_end, 2025_y / 6 / 30);

  practice.run("CREATE TRIGGER full BEFORE INSERT ON budgets BEGIN SELECT raise(ABORT, 'voll'); END");
  EXPECT_FALSE(store.set_limit(eva, "Privat", 2025_y / 1 / 1, 2025_y / 12 / 31, 1, ""));
  EXPECT_EQ(practice.rows("SELECT count(*) FROM budget_limits"), "2");
}

TEST_F(BudgetStore, AlertsFromSeventyPercentOnAtEveryCall) {
  add_budget("ohne", 0, 500);
  add_budget("a", 1000, 699.99);
  add_budget("b", 1000, 700);
  add_budget("c", 1000, 900);
  add_budget("d", 1000, 1000);
  add_budget("e", 1000, 2500);
  add_budget("verwaist", 1000, 1000, 99);
  EXPECT_EQ(take(store.generate_alerts()).size(), 0u) << "of a year that is over";
  practice.run("UPDATE budgets SET period_end = date('now', 'localtime')");
  EXPECT_EQ(take(store.generate_alerts()).size(), 4u);
  EXPECT_EQ(practice.rows("SELECT alert_type, message FROM budget_alerts ORDER BY billing_category"),
            "warning_70|Budget b für Eva Alt erreicht 70.0% (700.00 € verbraucht).\n"
            "critical_90|Budget c für Eva Alt ist kritisch (90.0% verbraucht). Nur noch 100.00 € übrig.\n"
            "exhausted_100|Budget d für Eva Alt ist erschöpft (100.0% verbraucht).\n"
            "exhausted_100|Budget e für Eva Alt ist erschöpft (200.0% verbraucht).");
  take(store.acknowledge_alert(take(store.generate_alerts()).front().id));
  EXPECT_EQ(take(store.get_unacknowledged_alerts()).size(), 7u);
}

TEST_F(BudgetStore, RecomputesFromThePaidTotalsOfOneYear) {
  add_budget("SGB XI", 1000, 5);
  add_budget("Privat", 1000, 5);
  for (const char* month : {"2025-01", "2025-12", "2024-12"}) practice.add_invoice(eva, month, "SGB XI", {600});
  practice.add_invoice(eva, "2025-02", "SGB V", {70});
  practice.run("UPDATE invoices SET status = 'bezahlt'");
  practice.add_invoice(eva, "2025-02", "Privat", {70});

  EXPECT_EQ(store.recompute_from_invoices(2023), 0u);
  EXPECT_EQ(store.recompute_from_invoices(2025), 2u);
  EXPECT_EQ(practice.rows("SELECT billing_category, limit_amount, used_amount, balance FROM budgets"),
            "SGB XI|1000.0|1200.0|0.0\nPrivat|1000.0|5.0|995.0\nSGB V|0.0|70.0|0.0");
}

TEST_F(BudgetStore, ReadsDamagedDatesAndExportsWhatItRead) {
  practice.run(R"(INSERT INTO budgets VALUES (1, 'A', '2025-01-01', 'bald', 10, 7, 3, '2025-03-01T08:15:00.25'),
                                             (99, 'B', '2025-01-01', '2025-12-31', 0, 0, 0, '17 Uhr'))");
  const auto all = take(store.get_all_budgets());
  ASSERT_EQ(all.size(), 2u);
  auto json = base::json::write(all[0]);
  EXPECT_EQ(base::json::compact(json),
            R"({"id":0,"patient_id":1,"patient_name":"Eva Alt","billing_category":"A","period_start":"2025-01-01",)"
            R"("period_end":"1970-01-01","limit_amount":10.0,"used_amount":7.0,"balance":3.0,"status":"Warning",)"
            R"("last_updated":"2025-03-01T08:15:00"})");
  json["status"] = {{"Warning", nullptr}};
  EXPECT_EQ(base::json::read<Budget>(json), all[0]);
  EXPECT_EQ(all[1].patient_name, "Unbekannt");
  EXPECT_EQ(base::dates::format(all[1].last_updated), "1970-01-01 00:00:00");
}
