#include "business/care/vital_signs.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "db/all_stores.h"
#include "support/data_folder.h"

using namespace business::vital_signs;

TEST(VitalSigns, RaiseAnAlertFromTheirLimitsOn) {
  const std::pair<VitalSignReading, const char*> cases[] = {
      {{}, ""},
      {{0, 1, 140, 90, 120, 37.4, 180, 95, 300, 4}, ""},
      {{0, 1, 90, 60, 50, 35.0, 70, 100, 1, 0}, ""},
      {{0, 1, 141, 91, 121, 37.5, 180.5, 94, {}, 5},
       "Erhöhter Blutdruck: RR 141 mmHg; Erhöhter diastolischer Wert: 91 mmHg; Tachykardie: HF 121 bpm; "
       "Erhöhte Temperatur: 37.5 °C; Erhöhter Blutzucker: 180.5 mg/dL; Niedrige Sauerstoffsättigung: SpO₂ 94%; "
       "Mäßige Schmerzen: 5/10"},
      {{0, 1, 180, 120, {}, 38.4, 250, 90, {}, 7},
       "Erhöhter Blutdruck: RR 180 mmHg; Erhöhter diastolischer Wert: 120 mmHg; Erhöhte Temperatur: 38.4 °C; "
       "Erhöhter Blutzucker: 250 mg/dL; Niedrige Sauerstoffsättigung: SpO₂ 90%; Mäßige Schmerzen: 7/10"},
      {{0, 1, 181, 121, {}, 38.5, 250.5, 89, {}, 8},
       "Hypertonie-Krise: RR 181 mmHg (systolisch); Hypertonie-Krise: RR 121 mmHg (diastolisch); Fieber: 38.5 °C; "
       "Hyperglykämie: BZ 250.5 mg/dL; Kritisch niedrige Sättigung: SpO₂ 89%; Starke Schmerzen: 8/10"},
      {{0, 1, 89, 59, 49, 34.9, 69},
       "Hypotonie: RR 89 mmHg (systolisch); Niedriger diastolischer Wert: 59 mmHg; Bradykardie: HF 49 bpm; "
       "Hypothermie: 34.9 °C; Hypoglykämie: BZ 69 mg/dL"}};
  for (const auto& [reading, alerts] : cases) EXPECT_EQ(base::text::join(reading.abnormal_alerts(), "; "), alerts);
}

TEST(VitalSigns, AreSummedUpAsFarAsTheyWereMeasured) {
  const auto time = *base::dates::parse_datetime("2026-12-12 18:30:59");
  EXPECT_EQ(VitalSignsEngine::format_summary({0, 1, 120, 80, 72, 37, 95, 97, 70.5, 0, "wohl", time}),
            "12.12.2026 18:30 – RR 120/80 mmHg | HF 72 bpm | Temp 37.0 °C | BZ 95.0 mg/dL | SpO₂ 97% | "
            "Gewicht 70.5 kg | Schmerz 0/10");
  EXPECT_EQ(VitalSignsEngine::format_values({.blood_pressure_systolic = 190}), "RR 190/– mmHg");
  EXPECT_EQ(VitalSignsEngine::format_values({.blood_pressure_diastolic = 95}), "RR –/95 mmHg");
  EXPECT_EQ(VitalSignsEngine::format_values({}), "(keine Werte erfasst)");
}

TEST(VitalSigns, ImproveWhenThePressureComesNearerToItsRange) {
  const std::pair<std::vector<std::optional<int>>, Trend> latest_first[] = {
      {{}, {}},
      {{190}, {}},
      {{190, 120}, {.worsened = 1}},
      {{140, 150, 175, 200}, {.improved = 3}},
      {{139, 91, 96, 90}, {.stable = 2, .improved = 1}},
      {{150, 80, 145}, {.worsened = 2}},
      {{70, {}, 85, 75}, {.improved = 1, .worsened = 1}},
      {{145, 140, 120, 120, 200}, {.stable = 2, .worsened = 1}}};
  for (const auto& [values, trend] : latest_first) {
    std::vector<VitalSignReading> history;
    for (const auto value : values) history.push_back({.blood_pressure_systolic = value});
    EXPECT_EQ(VitalSignsEngine::trend_systolic(history, 4), trend) << testing::PrintToString(values);
  }
}

TEST(VitalSigns, LeaveTheirAlertsAsACareReport) {
  const support::DataFolder folder;
  ASSERT_TRUE(db::open_all_stores());
  for (const int diastolic : {80, 120})
    EXPECT_EQ(VitalSignsEngine::record_reading({0, 1, 80, diastolic}).error().text,
              fmt::format("Der diastolische Blutdruck ({}) muss unter dem systolischen (80) liegen.", diastolic));
  EXPECT_EQ(VitalSignsEngine::record_reading({0, 1, 80, 79}).error().text, "Dieser Patient wurde inzwischen gelöscht.");
  EXPECT_TRUE(VitalSignsEngine::log_system_alarm(1, {}));
  EXPECT_TRUE(VitalSignsEngine::log_system_alarm(1, {"Fieber", "Schmerzen"}));
  SQLite::Database database = folder.database();
  EXPECT_EQ(support::value(database,
                           "SELECT group_concat(printf('%s|%s|%s|%s', patient_id, staff_id, category, report_text)) "
                           "FROM care_reports"),
            "1|System|System-Alarm|System-Alarm (Vitalzeichen):\n- Fieber\n- Schmerzen\n"
            "Automatisch generiert bei kritischen Werten.");
}
