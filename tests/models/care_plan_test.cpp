#include "models/care_plan.h"

#include <gtest/gtest.h>

using namespace date::literals;
using namespace models::care_plan;

TEST(CarePlan, IsDueAfter366Days) {
  const auto due = [](std::optional<base::dates::Date> last) {
    return CarePlan{.last_review = last}.review_overdue(2025_y / 1 / 1);
  };
  EXPECT_TRUE(due(std::nullopt));
  EXPECT_TRUE(due(2024_y / 1 / 1));
  EXPECT_FALSE(due(2024_y / 1 / 2));
  EXPECT_FALSE(due(2025_y / 1 / 1));
  EXPECT_TRUE(due(2025_y / 1 / 2)) << "mistyped";
}

TEST(CarePlan, ReportsAnEmptyPlan) {
  EXPECT_EQ(pflegebericht_text({.plan = {1, 2026_y / 12 / 1}, .patient_name = " ", .today = 2026_y / 12 / 12}),
            R"(P F L E G E B E R I C H T
Individualisierte Pflegeplanung (§ 38 Abs. 3 / § 38a SGB XI)

Versicherte/r:       Versicherte/r
Planungszeitraum:   ab 01.12.2026
Patient eingebunden:  Noch nicht dokumentiert.
Letzte Überprüfung:  – (noch keine Überprüfung dokumentiert)
Hinweis:            Die Pflegeplan-Überprüfung ist fällig (mindestens jährlich).

Ziele und Maßnahmen:
  (Noch keine Ziele und Maßnahmen im Pflegeplan dokumentiert.)

Dokumentierte Überprüfungen (0):
  (Keine Überprüfung dokumentiert – mindestens einmal jährlich erforderlich.)

Ort, Datum:          ______________________, den 12.12.2026
Unterschrift:        ______________________
(Verantwortliche Pflegefachkraft / Leitung)
)");
}

TEST(CarePlan, ReportsGoalsByAreaAndEveryReview) {
  using enum SisDimensionKey;
  const std::string text =
      pflegebericht_text({.plan = {1, 2026_y / 1 / 1, 2026_y / 6 / 1, true, " Sturz\nDiabetes\n"},
                          .entries = {{1, 1, ToiletUse, " Allein ", "Üben\r\n\r\nLoben\n", " Ute ", 2026_y / 7 / 1},
                                      {2, 1, Mobility, "Gehen", " ", " ", {}, CarePlanEntryStatus::Abgeschlossen},
                                      {3, 1, ToiletUse, "Nachts", "", {}, {}, CarePlanEntryStatus::Aufgegeben}},
                          .reviews = {{1, 1, 2026_y / 6 / 1, "Ute", " gut "}, {2, 1, 2026_y / 2 / 1, " ", " "}},
                          .patient_name = "Eva Klein",
                          .care_level = "3",
                          .today = 2026_y / 12 / 12});
  const std::size_t from = text.find("Versicherte/r:");
  EXPECT_EQ(
      text.substr(from, text.find("\nOrt, Datum") - from),
      "Versicherte/r:       Eva Klein\nPflegegrad:         3\nPlanungszeitraum:   ab 01.01.2026\n"
      "Patient eingebunden:  Ja – die Versicherte / der Versicherte (oder die betreuende Person) wurde in die "
      "Planung einbezogen.\nLetzte Überprüfung:  01.06.2026\n\n"
      "Pflegesituation / Diagnose:\n  Sturz\n  Diabetes\n\nZiele und Maßnahmen:\n\n"
      "  ◆ Mobilität\n    ● [Abgeschlossen] Gehen\n\n"
      "  ◆ Toilettengang\n    ○ [Offen] Allein (Zieldatum 01.07.2026)\n"
      "        – Üben\n        – \n        – Loben\n        Verantwortlich: Ute\n    ✕ [Aufgegeben] Nachts\n\n"
      "Dokumentierte Überprüfungen (2):\n  01.06.2026 — durch Ute — gut\n  01.02.2026 — durch (nicht angegeben)\n");
}
