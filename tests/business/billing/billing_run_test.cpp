#include "business/billing/billing_run.h"

#include <future>

#include <gtest/gtest.h>

#include "support/invoices.h"

using namespace date::literals;
using base::take;
using business::billing_run::bill_month;

namespace {

struct BillingRun : testing::Test {
  support::Practice practice;

  void add_patients(int count, int services_each) {
    practice.run("BEGIN");
    for (int id = 1; id <= count; ++id) {
      practice.run(
          fmt::format("INSERT INTO patients (first_name, last_name, birth_date, created_at, updated_at) "
                      "VALUES ('Eva', 'Nr. {}', '1950-03-07', '2025-01-01 08:00:00', '2025-01-01 08:00:00')",
                      id));
      for (int day = 1; day <= services_each; ++day)
        practice.add_service(id, fmt::format("2025-03-{:02}", day), "Injektion", 10, "SGB V");
    }
    practice.run("COMMIT");
  }
  static std::string told(base::dates::Date today = 2025_y / 3 / 31) {
    const auto outcome = bill_month("SGB V", 2025_y / 3);
    return outcome ? outcome->title() + ": " + outcome->text(today) : outcome.error().text;
  }
};

}  // namespace

TEST_F(BillingRun, SaysWhyNobodyWasBilled) {
  EXPECT_EQ(told(), "Hinweis: Keine Patienten vorhanden.");
  add_patients(1, 0);
  practice.add_service(1, "2025-04-01", "Injektion", 10, "SGB V");
  practice.add_service(1, "2025-03-01", "Injektion", 10, "Privat");
  EXPECT_EQ(told(), "Hinweis: Keine Leistungen der Kategorie 'SGB V' im aktuellen Monat gefunden.");
  EXPECT_EQ(told(2025_y / 4 / 1), "Hinweis: Keine Leistungen der Kategorie 'SGB V' im ausgewählten Zeitraum.");
  // It may be one of this month's.
  practice.add_service(1, "7.3.2025", "Injektion", 10, "SGB V");
  EXPECT_TRUE(told().starts_with("Fehler beim Laden der Leistungen: ")) << told();
}

TEST_F(BillingRun, BillsNobodyWhileAPriceOrThePointValueCannotBeRead) {
  add_patients(2, 1);
  practice.run(R"(INSERT INTO service_types (name) VALUES ('Injektion');
    INSERT INTO price_list (service_type_id, rate_per_minute, valid_from) VALUES (1, 2, '');
    INSERT INTO app_config VALUES ('lk_punktwert', '0,1'))");
  for (const auto& [damage, repair] :
       {std::pair{"UPDATE price_list SET rate_per_minute = '2,00'", "UPDATE price_list SET rate_per_minute = 2"},
        {"UPDATE service_types SET default_duration_minutes = 'lang'",
         "UPDATE service_types SET default_duration_minutes = 5"},
        {"ALTER TABLE app_config RENAME value TO lost", "ALTER TABLE app_config RENAME lost TO value"}}) {
    practice.run(damage);
    EXPECT_TRUE(told().starts_with("Fehler beim Laden der Preise: ")) << damage;
    practice.run(repair);
  }
  take(bill_month("SGB V", 2025_y / 3));
  EXPECT_EQ(practice.rows("SELECT total_amount FROM invoices"), "20.0\n20.0");
}

TEST_F(BillingRun, GoesOnAfterAFailureAndNamesIt) {
  add_patients(2, 1);
  practice.run(R"(CREATE TRIGGER full BEFORE INSERT ON invoice_items
                  WHEN NEW.care_service_id = 1 OR NEW.invoice_id > 1 BEGIN SELECT raise(ABORT, 'voll'); END)");
  const std::string first = "Fehler bei Rechnungserstellung für Nr. 1: Fehler beim Speichern: voll";
  EXPECT_EQ(told(), "Rechnungen erstellt: 1 Rechnung(en) erstellt.\n\n" + first +
                        "\n\nPrüfungshinweise:\n\nKeine Auffälligkeiten.");
  EXPECT_EQ(told(), "Fehler: " + first + "\nFehler bei Rechnungserstellung für Nr. 2: Fehler beim Speichern: voll");
}

TEST_F(BillingRun, CountsWholeWeeksButHintsOnlyAtTheMonth) {
  add_patients(1, 0);
  // Monday of the week in which March begins, and Sunday of the one in which it ends.
  for (const char* day : {"2025-02-24", "2025-04-06"}) practice.add_service(1, day, "Behandlungspflege", 800, "Privat");
  for (const char* day : {"2025-03-01", "2025-03-31"}) practice.add_service(1, day, "Behandlungspflege", 41, "SGB V");
  EXPECT_EQ(told(),
            "Rechnungen erstellt: 1 Rechnung(en) erstellt.\n\nPrüfungshinweise:\n\n"
            "[Wochenlimit] 'Behandlungspflege' in Woche 2025-W09: 841 Min (Limit: 840 Min)\n"
            "[Wochenlimit] 'Behandlungspflege' in Woche 2025-W14: 841 Min (Limit: 840 Min)");
}

TEST_F(BillingRun, FinishesTheMonthWhenNobodyWaitsUnlessItFails) {
  add_patients(5, 1);
  std::stop_source source;
  source.request_stop();
  const base::Progress unwanted([](std::size_t, std::size_t) {}, source.get_token());
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3, unwanted)).made, 5u);
  practice.run("CREATE TRIGGER full BEFORE INSERT ON invoices BEGIN SELECT raise(ABORT, 'voll'); END");
  EXPECT_EQ(take(bill_month("SGB V", 2025_y / 3, unwanted)).failures.size(), 1u);
}

TEST_F(BillingRun, DoesNotBeginOnALockedDatabase) {
  add_patients(2, 1);
  practice.run("BEGIN IMMEDIATE");
  const std::string said = told();
  EXPECT_TRUE(said.starts_with("Es wurde keine Rechnung erstellt. Fehler beim Speichern: Die Datenbank ist")) << said;
}

TEST_F(BillingRun, TwoAtOnceShareNoNumber) {
  add_patients(20, 2);
  const auto bill = [] { return take(bill_month("SGB V", 2025_y / 3)).made; };
  auto other = std::async(std::launch::async, bill);
  EXPECT_EQ(bill(), 20u);
  EXPECT_EQ(other.get(), 20u);
  EXPECT_EQ(practice.rows("SELECT count(*) FROM invoices WHERE invoice_number = printf('INV-2025-03-%04d', id)"), "40");
}
