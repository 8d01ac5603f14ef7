#include "business/billing/invoicing.h"

#include <gtest/gtest.h>

#include "db/care_service_db.h"
#include "support/invoices.h"

using namespace date::literals;
using namespace business::invoicing;
using base::take;
using models::invoice::InvoiceStatus;

namespace {

struct Billing : testing::Test {
  support::Practice practice;
  models::patient::Patient eva = support::patient("Alt");

  Billing() {
    eva.insurance_name = "AOK";
    eva.id = practice.add(eva);
  }

  base::Result<Generated> bill(const std::string& category, date::year_month month = 2025_y / 3) {
    const auto services = take(db::with_store(&db::care_service_db::CareServiceDb::get_between,
                                              date::year{2000} / 1 / 1, date::year{2100} / 1 / 1));
    return db::with_store(&Invoicing::generate_and_persist, eva, services, Period::of(month), category);
  }
  std::string lines_of(const std::string& category, date::year_month month = 2025_y / 3) {
    return practice.rows(fmt::format(
        "SELECT service_type, rate_per_minute, amount, catalog_price_id FROM invoice_items WHERE invoice_id = {}",
        take(bill(category, month)).invoice->id));
  }
  // The error, or why the budget did not follow, or nothing.
  std::string move(std::int64_t id, InvoiceStatus status) {
    const auto moved = db::with_store(&Invoicing::update_invoice_status, id, status);
    return moved ? moved->budget_error.value_or("") : moved.error().text;
  }
};

}  // namespace

TEST_F(Billing, BillsThePatientsOwnServicesOfCategoryAndPeriod) {
  for (const char* day : {"2025-02-28", "2025-03-01", "2025-04-01"})
    practice.add_service(eva.id, day, "Grundpflege", 10, "Privat");
  practice.add_service(eva.id, "2025-03-31", "Kuchen", 10, "private");
  practice.add_service(eva.id, "2025-03-02", "Injektion", 10, "SGB V");
  practice.add_service(practice.add(support::patient("Neu")), "2025-03-02", "Grundpflege", 1, "Privat");

  const Generated made = take(bill("Privat"));
  EXPECT_EQ(made.hints, std::vector<std::string>());
  EXPECT_EQ(practice.rows("SELECT care_service_id, billing_category FROM invoice_items"), "2|Privat\n4|Privat");
  take(bill("SGB V"));
  EXPECT_EQ(practice.rows("SELECT invoice_number, patient_name, patient_insurance, status, period_end, total_amount, "
                          "item_count FROM invoices"),
            "INV-2025-03-0001|Eva Alt|Privat|geplant|2025-04-01|11.8|2\n"
            "INV-2025-03-0002|Eva Alt|AOK|geplant|2025-04-01|12.0|1");
  EXPECT_EQ(practice.rows("SELECT action, entity_id, new_value FROM audit_log LIMIT 1"),
            "invoice_created|1|Rechnung INV-2025-03-0001 für Patient Eva Alt (11.80 €)");

  EXPECT_EQ(bill("SGB XI").error().text, "Keine Leistungen der Kategorie 'SGB XI' im ausgewählten Zeitraum.");
  EXPECT_EQ(bill("SGB XI § 39").error().text, "Unbekannte Abrechnungskategorie: SGB XI § 39");
}

TEST_F(Billing, PricesByPointsThenByTheCatalogueOfTheDayThenByTheBuiltInRate) {
  practice.run(R"(
    INSERT INTO service_types (name, lk_code, active) VALUES ('Nacht', '1', 0), ('Nacht', '17b', 1), ('Nacht', '2', 1),
                                                             ('Besuch', NULL, 1);
    INSERT INTO price_list (service_type_id, billing_category, rate_per_minute, flat_rate_per_visit, valid_from, valid_until)
    VALUES (4, 'SGB XI', 0.6, 25, '2025-01-01', '2025-03-10'), (4, 'SGB XI', 0.333, NULL, '2025-03-11', NULL))");
  for (const char* category : {"SGB XI", "SGB V"}) {
    practice.add_service(eva.id, "2025-03-09", "Nacht", 10, category);
    practice.add_service(eva.id, "2025-03-10", "Besuch", 45, category);
    practice.add_service(eva.id, "2025-03-11", "Besuch", 45, category);
    practice.add_service(eva.id, "2025-03-12", "Grundpflege", 10, category);
  }
  EXPECT_EQ(lines_of("SGB XI"),
            "LK 17b – Einsatzpauschale (night/weekend)|0.0975|12.68|\nBesuch|0.6|25.0|1\nBesuch|0.333|14.99|2\n"
            "Grundpflege|0.52|5.2|");
  EXPECT_EQ(lines_of("SGB V"), "Nacht|0.5|5.0|\nBesuch|0.5|22.5|\nBesuch|0.5|22.5|\nGrundpflege|0.5|5.0|");
  practice.run("INSERT INTO app_config VALUES ('lk_punktwert', '0,1'); UPDATE invoices SET status = 'storniert'");
  EXPECT_EQ(take(bill("SGB XI")).invoice->items[0].amount, 13);
}

TEST_F(Billing, ABudgetWithinSgbXiHasItsOwnPricesFirstNoCapAndADeadline) {
  practice.run(R"(
    INSERT INTO service_types (name, lk_code) VALUES ('Eigen', '1'), ('Geliehen', '1');
    INSERT INTO price_list (service_type_id, billing_category, rate_per_minute, valid_from)
    VALUES (1, 'SGB XI', 1, ''), (1, 'SGB XI §45b', 200, ''), (2, 'SGB XI', 3, ''))");
  const auto today = base::dates::today();
  for (const char* type : {"Eigen", "Geliehen", "Grundpflege"})
    practice.add_service(eva.id, base::dates::format(today), type, 10, "SGB XI §45b");
  practice.add_service(eva.id, "2020-03-02", "Eigen", 10, "SGB XI §45b");
  eva.care_level = "2";

  EXPECT_EQ(lines_of("SGB XI §45b", today.year() / today.month()),
            "Eigen|200.0|2000.0|2\nGeliehen|3.0|30.0|3\nGrundpflege|0.52|5.2|");
  EXPECT_EQ(practice.rows("SELECT total_amount FROM invoices"), "2035.2");
  EXPECT_EQ(bill("SGB XI §45b", 2020_y / 3).error().text, nothing_to_bill("SGB XI §45b"));
}

TEST_F(Billing, CapsTheTotalByCareLevelAndTheYearOfThePeriod) {
  practice.add_service(eva.id, "2024-12-02", "Kuchen", 3200, "SGB XI");
  practice.add_service(eva.id, "2025-03-02", "Kuchen", 3200, "SGB XI");
  for (const auto& [level, total] : {std::pair{"1", 1600}, {"3 ", 1600}, {"4", 1600}, {"3", 1497}}) {
    eva.care_level = level;
    const auto invoice = take(bill("SGB XI")).invoice.value();
    EXPECT_EQ(invoice.total_amount, total) << level;
    EXPECT_EQ(invoice.items.at(0).amount, 1600);
    practice.run("UPDATE invoices SET status = 'storniert'");
  }
  const auto capped = take(bill("SGB XI", 2024_y / 12));
  EXPECT_EQ(capped.invoice->total_amount, 1432);
  EXPECT_EQ(capped.hints, std::vector<std::string>{"Eva Alt: Der Höchstbetrag kürzt INV-2024-12-0005 um 168.00 €."});
}

TEST_F(Billing, BillsALateServiceAloneAndWithinWhatIsLeftOfTheCap) {
  eva.care_level = "2";
  practice.add_service(eva.id, "2025-03-02", "Kuchen", 1590, "SGB XI");
  EXPECT_EQ(take(bill("SGB XI")).invoice->total_amount, 795);
  EXPECT_FALSE(take(bill("SGB XI")).invoice);
  practice.add_service(eva.id, "2025-03-02", "Kuchen", 30, "SGB XI");
  const auto late = take(bill("SGB XI"));
  EXPECT_EQ(late.invoice->total_amount, 1);
  EXPECT_EQ(late.invoice->item_count, 1);
  // The other half of the duplicate was billed before.
  EXPECT_EQ(late.hints, (std::vector<std::string>{
                            "Eva Alt: Der Höchstbetrag kürzt INV-2025-03-0002 um 14.00 €.",
                            "Eva Alt: [Doppelleistung] 'Kuchen' am 2025-03-02 für Patient 1 bereits erfasst (ID 1)"}));
  practice.add_service(eva.id, "2025-03-04", "Kuchen", 30, "SGB XI");
  EXPECT_TRUE(take(bill("SGB XI")).beyond_the_cap);
  // Another month, another category, and a cancelled invoice leave the cap alone.
  practice.run("UPDATE invoices SET status = 'storniert' WHERE id = 2");
  practice.add_invoice(eva.id, "2025-04", "SGB XI", {700});
  practice.add_invoice(eva.id, "2025-03", "SGB V", {700});
  EXPECT_EQ(take(bill("SGB XI")).invoice->total_amount, 1);
}

TEST_F(Billing, AHigherCareLevelAddsNothingToAMonthThatWasFullAfterItsEnd) {
  eva.care_level = "2";
  practice.add_service(eva.id, "2025-03-02", "Kuchen", 3200, "SGB XI");
  EXPECT_EQ(take(bill("SGB XI")).invoice->total_amount, 796);
  practice.add_service(eva.id, "2025-03-03", "Kuchen", 30, "SGB XI");
  for (const char* level : {"3", "1"}) {
    eva.care_level = level;
    EXPECT_TRUE(take(bill("SGB XI")).beyond_the_cap) << level;
  }
}

TEST_F(Billing, AMonthThatWasFullBeforeItsEndIsOpenUntilTheNextOneIsOver) {
  const auto today = base::dates::today();
  for (const auto& [months_ago, is_open] : {std::pair{1, true}, {2, false}}) {
    const date::year_month month = today.year() / today.month() - date::months(months_ago);
    eva.care_level = "2";
    practice.add_service(eva.id, base::dates::format(month / 1), "Kuchen", 3200, "SGB XI");
    take(bill("SGB XI", month));
    practice.run(fmt::format("UPDATE invoices SET created_at = '{} 23:59:59'", base::dates::format(month / 28)));
    practice.add_service(eva.id, base::dates::format(month / 2), "Kuchen", 30, "SGB XI");
    eva.care_level = "3";
    EXPECT_EQ(take(bill("SGB XI", month)).invoice.has_value(), is_open) << months_ago;
  }
}

TEST_F(Billing, HintsAtEachBrokenCombinationOnceAndOnlyWhereALineHasPartInIt) {
  practice.run("INSERT INTO service_types (name, lk_code) VALUES ('Betten', '5'), ('A', '11a'), ('B', '11b')");
  for (const char* type : {"A", "B"}) practice.add_service(eva.id, "2025-03-05", type, 10, "SGB XI");
  EXPECT_EQ(take(bill("SGB XI")).hints.size(), 1u);
  for (const char* day : {"2025-03-03", "2025-03-04", "2025-03-05"})
    practice.add_service(eva.id, day, "Betten", 10, "SGB XI");
  eva.care_level = "7";
  EXPECT_EQ(take(bill("SGB XI")).hints,
            (std::vector<std::string>{"Eva Alt: Pflegegrad fehlt: Ungültiger Pflegegrad '7'. Erlaubt: 1-5.",
                                      "Eva Alt: Leistungskomplexe: Nur in Kombination mit mindestens einem anderen "
                                      "Leistungskomplex abrechenbar."}));
}

TEST_F(Billing, CountsAHabitInsteadOfListingEachDay) {
  for (const char* day : {"2025-03-03", "2025-03-04", "2025-03-05", "2025-03-06"})
    for (const char* type : {"Grundpflege", "Grundpflege", "Kuchen"})
      practice.add_service(eva.id, day, type, 3, "SGB V", "");
  practice.add_service(eva.id, "2025-03-03", "Kuchen", 3, "SGB V");
  const auto made = take(bill("SGB V"));
  EXPECT_EQ(made.hints,
            (std::vector<std::string>{
                "Eva Alt: [Doppelleistung] 'Grundpflege' an 4 Tagen mehrfach erfasst",
                "Eva Alt: [Doppelleistung] 'Kuchen' am 2025-03-03 für Patient 1 bereits erfasst (ID 3)",
                "Eva Alt: [SGB-Konflikt] 'Grundpflege' ist eine Pflegeleistung (SGB XI), wird aber als SGB V "
                "abgerechnet (8×)",
                "Eva Alt: [Dauer] 'Grundpflege' Dauer 3 Min unter Minimum von 5 Min (8×)"}));
  EXPECT_EQ(made.without_staff, 12u);
}

TEST_F(Billing, AnInvoiceGoesOneWayAndTheBudgetFollowsItsPayment) {
  using enum InvoiceStatus;
  const auto id = practice.add_invoice(eva.id, "2025-03", "SGB V", {30});
  EXPECT_EQ(move(99, Erstellt), "Rechnung #99 nicht gefunden");
  EXPECT_EQ(move(id, Bezahlt),
            R"(Ungültiger Statuswechsel: 'geplant' → 'bezahlt'. Erlaubt: ["erstellt", "storniert"])");
  take(db::with_store(&Invoicing::mark_sent, id));
  EXPECT_EQ(move(id, Bezahlt), "");
  EXPECT_EQ(move(id, Bezahlt), R"(Ungültiger Statuswechsel: 'bezahlt' → 'bezahlt'. Erlaubt: ["storniert"])");
  EXPECT_EQ(practice.rows("SELECT used_amount FROM budgets"), "30.0");
  EXPECT_EQ(move(id, Storniert), "");
  EXPECT_EQ(practice.rows("SELECT used_amount FROM budgets"), "0.0");
  EXPECT_EQ(move(id, Storniert), "Ungültiger Statuswechsel: 'storniert' → 'storniert'. Erlaubt: []");
  EXPECT_EQ(practice.rows("SELECT old_value, new_value FROM audit_log WHERE action = 'invoice_status_change'"),
            "geplant|erstellt\nerstellt|gesendet\ngesendet|bezahlt\nbezahlt|storniert");
}

TEST_F(Billing, APaymentStandsWhenItsBookingFailsAndSaysWhy) {
  const auto id = practice.add_invoice(eva.id, "2025-03", "SGB V", {30});
  practice.run(R"(UPDATE invoices SET status = 'gesendet';
    CREATE TRIGGER full BEFORE INSERT ON budgets BEGIN SELECT raise(ABORT, 'voll'); END)");
  EXPECT_EQ(move(id, InvoiceStatus::Bezahlt), "Budget-Abzug fehlgeschlagen: voll");
  EXPECT_EQ(practice.rows("SELECT status FROM invoices"), "bezahlt");
  EXPECT_EQ(practice.rows("SELECT action, new_value FROM audit_log"),
            "invoice_status_change|bezahlt\nbudget_deduction_failed|Budget-Abzug fehlgeschlagen: voll");
}
