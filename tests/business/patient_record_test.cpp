#include "business/care/patient_record.h"

#include <gtest/gtest.h>

#include "db/budget_db.h"
#include "support/invoices.h"

using namespace business::patient_record;
using namespace date::literals;
using models::wound::WoundRecord;

TEST(PatientRecord, ShortensTheMedicationPlanToFiveLinesAndHidesNothingThatIsValid) {
  const auto day = 2024_y / 2 / 1;
  std::vector<models::medication::Medication> plan(
      7, {.name = "alt", .dosage = "1 Tbl.", .timing = "1-0-0", .end_date = date::local_days(2024_y / 1 / 31)});
  plan[6] = {.name = "Ramipril",
             .dosage = "1 Tbl.",
             .timing = "nur montags",
             .scheduled_time = base::dates::parse_time("08:00"),
             .strength = "5 mg",
             .route = "oral",
             .notes = "nüchtern"};
  const auto lines = medication_lines(plan, day);
  ASSERT_EQ(lines.size(), 6u);
  EXPECT_EQ(lines[0], "  Ramipril · 5 mg · Dosierung: 1 Tbl. · oral . . . : 08:00 · nur montags — nüchtern");
  EXPECT_EQ(lines[1], "  alt · Dosierung: 1 Tbl.  [bis 31.01.2024]  [nicht aktiv] . . . : 1-0-0");
  EXPECT_EQ(lines[5], "  ... und 2 weitere (→ Medikation-Tab)");
  plan.resize(5);
  EXPECT_EQ(medication_lines(plan, day).size(), 5u);
}

TEST(PatientRecord, ListsEveryWoundOnceWithItsNewestEntry) {
  const auto day = base::dates::parse_datetime("2026-12-24 23:59:59");
  const WoundRecord heel{.wound_type = "Dekubitus", .wound_location = "Ferse", .width_cm = 3, .length_cm = 2},
      sacrum{.wound_type = "Dekubitus", .wound_location = "Sakrum", .healing_progress = "infiziert"},
      pocket{.wound_type = "Fistel", .wound_location = "Ferse", .depth_cm = 1.5};
  std::vector entries{heel, heel, heel, sacrum, pocket, sacrum};
  for (auto& entry : entries) entry.recorded_at = *day;
  entries[1].wound_type = "DEKUBITUS ";
  entries[2].wound_location = "ferse";
  EXPECT_EQ(wound_lines(entries),
            (std::vector<std::string>{"  2026-12-24 · Dekubitus an Ferse . . : 3.0x2.0 cm — ",
                                      "  2026-12-24 · Dekubitus an Sakrum . . : nicht gemessen — infiziert",
                                      "  2026-12-24 · Fistel an Ferse . . : 1.5 cm tief — "}));
  EXPECT_EQ(wound_title(entries[0]), "2026-12-24 · Dekubitus an Ferse (3.0x2.0x0.0 cm)");
  EXPECT_EQ(wound_title(entries[3]), "2026-12-24 · Dekubitus an Sakrum (nicht gemessen)");
}

TEST(PatientRecord, DoubtsAServicesDayOnlyWhereTheYearIsProbablyWrong) {
  const struct {
    date::year_month_day today, day;
    const char* doubt;
  } cases[] = {{2027_y / 1 / 5, 2027_y / 1 / 5, ""},
               {2027_y / 1 / 5, 2027_y / 1 / 6, "Der 06.01.2027 liegt in der Zukunft."},
               {2027_y / 1 / 5, 2026_y / 11 / 5, ""},
               {2027_y / 1 / 5, 2026_y / 1 / 4, "Der 04.01.2026 liegt mehr als zwei Monate zurück."},
               {2027_y / 2 / 28, 2026_y / 12 / 28, ""},
               {2027_y / 2 / 28, 2026_y / 12 / 27, "Der 27.12.2026 liegt mehr als zwei Monate zurück."},
               {2027_y / 4 / 30, 2027_y / 3 / 1, ""}};
  for (const auto& [today, day, doubt] : cases) EXPECT_EQ(doubt_about(day, today).value_or(""), doubt) << today;
}

TEST(PatientRecord, NamesIntolerancesBesideAllergies) {
  const models::patient::Patient patient{.allergies = "Pollen", .intolerances = "Morphin"};
  EXPECT_EQ(medical_facts(patient), (Facts{{"Allergien", "Pollen"}, {"Intoleranzen", "Morphin"}}));
}

TEST(PatientRecord, ShowsTheYearsBudgetsThatHaveALimitOrWereUsed) {
  support::Practice practice;
  const std::int64_t id = practice.add(support::patient("Klein"));
  for (const auto& [category, start, limit, used] : {std::tuple{"Privat", 2025_y / 1 / 1, 0, 20},
                                                     {"SGB XI", 2025_y / 1 / 1, 100, 250},
                                                     {"SGB V", 2025_y / 1 / 1, 0, 0},
                                                     {"SGB XI §45b", 2025_y / 3 / 1, 100, 1}}) {
    ASSERT_TRUE(db::with_store(&db::budget_db::BudgetDb::set_limit, id, category, start, 2025_y / 12 / 31, limit, "",
                               std::nullopt));
    practice.run(fmt::format("UPDATE budgets SET used_amount = {} WHERE billing_category = '{}'", used, category));
  }
  std::string shown;
  for (const auto& budget : base::take(budgets_of_year(id, 2025_y / 3 / 9))) shown += budget_usage(budget) + ";";
  EXPECT_EQ(shown, "250.00€ / 100.00€ (200%) Erschöpft;20.00€ / 0.00€ (0%) Gesund;");
}

TEST(PatientRecord, SaysWhatIsWrongWithAnAbsence) {
  support::Practice practice;
  const std::int64_t id = practice.add(support::patient("Klein"));
  for (const auto& [from, to, answer] :
       {std::tuple{" ", "2024-05-01", "Bitte „Von“ und „Bis“ ausfüllen (Format JJJJ-MM-TT)."},
        {"2024-02-30", "morgen", "„Von“ ist kein gültiges Datum im Format JJJJ-MM-TT."},
        {"2024-02-29", "1.3.2024", "„Bis“ ist kein gültiges Datum im Format JJJJ-MM-TT."},
        {"2024-05-10 ", "2024-05-01", "Ungültiger Zeitraum: „Bis“ (2024-05-01) liegt vor „Von“ (2024-05-10)."},
        {" 2024-05-10", "2024-05-10 ", ""}}) {
    const auto recorded = record_absence(id, from, to, "Reha", "");
    EXPECT_EQ(recorded ? "" : recorded.error().text, answer);
  }
  EXPECT_EQ(practice.rows("SELECT from_date, to_date, reason FROM patient_absences"), "2024-05-10|2024-05-10|Reha");
}

TEST(PatientRecord, SaysWhenThePlansReviewIsDue) {
  EXPECT_EQ(plan_state({1, 2023_y / 5 / 1, 2024_y / 1 / 2, true}, 2025_y / 1 / 1),
            "Planung von 2023-05-01  |  Letzte Überprüfung: 2024-01-02  |  Patient: einbezogen ✓");
  EXPECT_EQ(plan_state({1, 2023_y / 5 / 1, 2024_y / 1 / 1}, 2025_y / 1 / 1),
            "Planung von 2023-05-01  |  ⚠ letzte Überprüfung: 2024-01-01 (fällig!)  |  Patient: nicht einbezogen ⚠");
}
