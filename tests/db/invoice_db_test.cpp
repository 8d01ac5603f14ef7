#include "db/invoice_db.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "support/invoices.h"

using namespace date::literals;
using base::take;
using db::invoice_db::InvoiceDb;
using models::invoice::Invoice;
using models::invoice::InvoiceStatus;

namespace {

struct InvoiceStore : testing::Test {
  support::Practice practice;
  std::int64_t eva = practice.add(support::patient("Alt"));
  InvoiceDb store = take(InvoiceDb::open());

  Invoice stored(std::int64_t id) { return take(store.get_with_items(id)).value(); }
  std::string budgets() {
    return practice.rows("SELECT billing_category, period_start, used_amount, balance FROM budgets");
  }
  std::string ledger() {
    return practice.rows(
        "SELECT reference_type, billing_category, amount_change, balance_after FROM budget_transactions");
  }
};

template <class Records>
std::vector<std::int64_t> ids(const base::Result<Records>& records) {
  std::vector<std::int64_t> found;
  for (const auto& record : take(records)) found.push_back(record.id);
  return found;
}
using Ids = std::vector<std::int64_t>;

}  // namespace

TEST_F(InvoiceStore, ListsNewestFirstByExactCategoryMonthAndDayOfMaking) {
  practice.add_invoice(eva, "2025-03", "SGB XI", {10});
  practice.add_invoice(eva, "2025-03", "SGB XI §39", {10});
  practice.add_invoice(eva, "2025-04", "SGB XI", {10});
  practice.run(R"(UPDATE invoices SET created_at = iif(id = 1, '2025-03-01 00:00:00', '2025-02-28 23:59:59');
                  UPDATE invoices SET period_end = '2025-06-30' WHERE id = 3)");  // approved for a quarter

  EXPECT_EQ(ids(store.get_all()), (Ids{1, 3, 2}));
  EXPECT_EQ(ids(store.get_all("SGB XI")), (Ids{1, 3}));
  EXPECT_EQ(ids(store.get_for_month("SGB XI", 2025_y / 3)), Ids{1});
  EXPECT_EQ(ids(store.get_for_month("SGB XI", 2025_y / 4)), Ids{3});
  EXPECT_EQ(ids(store.get_invoices_for_patient_since(eva, 2025_y / 3 / 1)), Ids{1});
  EXPECT_EQ(ids(store.get_by_patient(eva + 1)), Ids{});

  practice.run("UPDATE invoices SET status = 'Bezahlt'");
  EXPECT_EQ(stored(1).status, InvoiceStatus::Geplant);
  practice.run("UPDATE invoices SET period_end = '31.01.2025' WHERE id = 2");
  EXPECT_FALSE(store.get_all());
}

TEST_F(InvoiceStore, NeverGivesOutANumberTwice) {
  const auto leaving = practice.add(support::patient("Fort"));
  EXPECT_EQ(stored(practice.add_invoice(leaving, "2025-03", "SGB V", {10})).invoice_number, "INV-2025-03-0001");
  take(db::patient_db::delete_with_records(*take(db::open_connection(data_dir::db_path())), leaving));
  EXPECT_EQ(stored(practice.add_invoice(eva, "2025-03", "SGB V", {10})).invoice_number, "INV-2025-03-0002");
  // A number that came from elsewhere is passed over, or no invoice could be made any more.
  practice.run("UPDATE invoices SET invoice_number = 'INV-2025-11-0003'");
  EXPECT_EQ(stored(practice.add_invoice(eva, "2025-11", "SGB V", {10})).invoice_number, "INV-2025-11-0004");
}

TEST_F(InvoiceStore, StoresNoHeaderWithoutItsLines) {
  Invoice invoice = stored(practice.add_invoice(eva, "2025-03", "SGB V", {10, 20}));
  invoice.invoice_number.clear();
  invoice.items.back().care_service_id = 99;
  EXPECT_FALSE(store.insert(invoice));
  EXPECT_EQ(practice.rows("SELECT count(*), (SELECT count(*) FROM invoice_items) FROM invoices"), "1|2");
}

TEST_F(InvoiceStore, ExportsTheStatusByNameAndNoLines) {
  const auto id = practice.add_invoice(eva, "2025-03", "SGB V", {10});
  EXPECT_EQ(store.set_status(id, InvoiceStatus::Erstellt, InvoiceStatus::Gesendet), false);
  EXPECT_EQ(store.set_status(id, InvoiceStatus::Geplant, InvoiceStatus::Storniert), true);
  EXPECT_EQ(practice.rows("SELECT status FROM invoices"), "storniert");
  auto json = base::json::write(stored(id));
  EXPECT_EQ(json["status"], "Storniert");
  EXPECT_EQ(json.size(), 13u);
  EXPECT_TRUE(base::json::read<Invoice>(json));
  json["status"] = "storniert";
  EXPECT_FALSE(base::json::read<Invoice>(json));
}

TEST_F(InvoiceStore, DebitsEachCategoryOnceAndCreditsWhatIsOutstanding) {
  const Invoice invoice = stored(practice.add_invoice(eva, "2024-12", "A", {0.1, 5, 0.2}));
  practice.run("UPDATE invoice_items SET billing_category = 'B' WHERE id = 2");

  take(store.finalize_budget_deduction(invoice));
  take(store.finalize_budget_deduction(invoice));
  EXPECT_EQ(budgets(), "A|2024-01-01|0.3|-0.3\nB|2024-01-01|5.0|-5.0");
  EXPECT_EQ(ledger(), "invoice|A|-0.3|0.3\ninvoice|B|-5.0|5.0");

  take(store.cancel_budget_deduction(invoice));
  take(store.finalize_budget_deduction(invoice));
  take(store.cancel_budget_deduction(invoice));
  take(store.cancel_budget_deduction(invoice));
  EXPECT_EQ(budgets(), "A|2024-01-01|0.0|0.0\nB|2024-01-01|0.0|0.0");
  EXPECT_EQ(practice.rows("SELECT count(*) FROM budget_transactions"), "8");
  EXPECT_EQ(practice.rows("SELECT DISTINCT action, new_value FROM audit_log"),
            "budget_deducted|Rechnungsbetrag 5.30 € vom Budget abgezogen\n"
            "budget_reversed|Rechnungsabzug 5.30 € zurückgenommen");
}

TEST_F(InvoiceStore, DebitsWhatACappedInvoiceAsksFor) {
  const auto id = practice.add_invoice(eva, "2025-01", "A", {500, 5, 400});
  practice.run("UPDATE invoice_items SET billing_category = 'B' WHERE id = 2; UPDATE invoices SET total_amount = 796");
  take(store.finalize_budget_deduction(stored(id)));
  EXPECT_EQ(budgets(), "A|2025-01-01|791.0|-791.0\nB|2025-01-01|5.0|-5.0");
}

TEST_F(InvoiceStore, ReplacesAProvisionalDebitAndPutsItBack) {
  const Invoice invoice = stored(practice.add_invoice(eva, "2025-01", "A", {30, 5}));
  practice.run(R"(UPDATE invoice_items SET care_service_id = 1;
    INSERT INTO budgets VALUES (1, 'P', '2024-01-01', '2024-12-31', 100, 40, 60, '');
    INSERT INTO budget_transactions VALUES (1, 1, 'P', -40, 0, 40, '', 'care_service', 1, '2024-12-30 08:00:00'))");

  take(store.finalize_budget_deduction(invoice));
  EXPECT_EQ(budgets(), "P|2024-01-01|0.0|100.0\nA|2025-01-01|35.0|-35.0");
  take(store.cancel_budget_deduction(invoice));
  take(store.cancel_budget_deduction(invoice));
  EXPECT_EQ(budgets(), "P|2024-01-01|40.0|60.0\nA|2025-01-01|0.0|0.0");
  EXPECT_EQ(ledger(),
            "care_service|P|-40.0|40.0\ncare_service_reversal|P|40.0|0.0\ninvoice|A|-35.0|35.0\n"
            "invoice_cancel|A|35.0|0.0\ncare_service_restore|P|-40.0|40.0");
}

TEST_F(InvoiceStore, MovesNoBudgetWithoutItsLedgerRow) {
  const Invoice invoice = stored(practice.add_invoice(eva, "2025-01", "A", {30}));
  practice.run("CREATE TRIGGER full BEFORE INSERT ON budget_transactions BEGIN SELECT raise(ABORT, 'voll'); END");
  EXPECT_EQ(store.finalize_budget_deduction(invoice).error().text, "Budget-Abzug fehlgeschlagen: voll");
  EXPECT_EQ(budgets(), "");
}
