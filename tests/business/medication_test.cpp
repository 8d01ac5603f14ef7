#include <gtest/gtest.h>

#include "business/care/medication_reminder.h"
#include "business/care/medication_sheet.h"
#include "db/all_stores.h"
#include "db/medication_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"

using namespace business::medication_reminder;
using namespace business::medication_sheet;
using namespace date::literals;
using base::take;
using models::medication::Medication;

namespace {

constexpr auto today = 2024_y / 2 / 1;

base::dates::DateTime at(const std::string& time) { return *base::dates::parse_datetime("2024-02-01 " + time + ":59"); }
base::dates::DateTime in_days(int days) { return date::local_days(today) + date::days(days); }

class MedicationPlan : public testing::Test {
 protected:
  MedicationPlan() {
    take(db::open_all_stores());
    for (const char* name : {"Zeder", "Ahorn"})
      take(db::with_store(&db::patient_db::PatientDb::insert, support::patient(name)));
  }

  Medication add(Medication medication) {
    medication.id = take(db::with_store(&db::medication_db::MedicationDb::insert, medication));
    return medication;
  }

  // "x" for a dose given and "-" for an open one, a blank after each medicine.
  static std::string marks(base::dates::DateTime now) {
    std::string text;
    for (const SheetRow& row : take(sheet_of(1, now))) {
      for (const bool given : row.given) text += given ? 'x' : '-';
      text += ' ';
    }
    return text;
  }

  support::DataFolder folder;
  SQLite::Database database = folder.database();
};

}  // namespace

TEST(MedicationReminder, KnowsWhenAMedicineIsDue) {
  const struct {
    const char *timing, *scheduled, *now, *label;
  } cases[] = {{"", "08:00", "07:44", ""},
               {"", "08:00", "07:45", "08:00"},
               {"", "08:20", "08:35", "08:15"},
               {"", "08:00", "08:16", ""},
               {"", "23:55", "00:05", ""},
               {"Morgens", "12:00", "08:00", ""},
               {"1-0-1", "", "05:59", ""},
               {"1-0-1", "", "06:00", "Morgens"},
               {"1-0-1", "", "10:00", ""},
               {"1-0-1", "", "12:00", ""},
               {"1-0-1", "", "19:59", "Abends"},
               {"1-0-1", "", "22:00", ""},
               {"0- 1 -0-0", "", "11:00", "Mittags"},
               {"0-11-0-0", "", "11:00", ""},
               {"0-0-0-1", "", "23:59", "Nachts"},
               {"1x täglich", "", "07:00", "Morgens"},
               {"morgens", "", "07:00", "Morgens"},
               {"mittags", "", "12:00", ""},
               {"nur Abends", "", "17:00", "Abends"}};
  for (const auto& [timing, scheduled, now, label] : cases)
    EXPECT_EQ(due_label({.timing = timing, .scheduled_time = base::dates::parse_time(scheduled)}, at(now)).value_or(""),
              label)
        << timing << scheduled << " at " << now;

  EXPECT_TRUE(due_label({.timing = "1", .start_date = at("23:00"), .end_date = in_days(0)}, at("07:00")));
  EXPECT_FALSE(due_label({.timing = "1", .end_date = in_days(-1)}, at("07:00")));
  EXPECT_FALSE(due_label({.timing = "1", .start_date = in_days(1)}, at("07:00")));
}

TEST_F(MedicationPlan, EachMedicineIsAnnouncedOnceADayAndSlotEvenBesideADamagedOne) {
  add({.patient_id = 1, .name = "ASS", .dosage = "100 mg", .timing = "1-0-1"});
  add({.patient_id = 1, .name = "ASS", .dosage = "50 mg", .timing = "1-1-1"});
  add({.patient_id = 2, .name = "beschädigt", .timing = "1"});
  add({.patient_id = 2, .name = "Insulin", .timing = "1-0-0"});
  database.exec("UPDATE medications SET notes = x'00' WHERE id = 3");
  ReminderEngine engine;
  const auto announced = [&](const char* time, base::dates::Date day = today) {
    std::string ids;
    for (const DueMedication& due : find_due(at(time)))
      if (const auto notice = engine.announce(due, day)) ids += notice->id + " ";
    return ids;
  };
  EXPECT_EQ(announced("07:00"), "med-2-4 med-1-1 med-1-2 ");
  EXPECT_EQ(announced("07:01"), "");
  EXPECT_EQ(announced("12:00"), "med-1-2 ");
  EXPECT_EQ(announced("12:00", 2024_y / 2 / 2), "med-1-2 ");

  const Notice notice = engine.announce(find_due(at("18:00")).at(0), today).value();
  EXPECT_EQ(notice.title, "Medikament fällig: ASS");
  EXPECT_EQ(notice.body, "Patient: Eva Zeder\nDosierung: 100 mg\nZeit: Abends");
}

TEST_F(MedicationPlan, ADoseMarksItsOwnSlotOnItsOwnDay) {
  take(give(add({.patient_id = 1, .name = "A"}), 2, "Anna"));
  add({.patient_id = 1, .name = "B"});
  add({.patient_id = 1, .name = "C"});
  database.exec(R"(UPDATE medication_administrations SET administered_at = '2024-02-01 18:00:00';
    INSERT INTO medication_administrations (medication_id, patient_id, administered_at, administered_by, status, notes)
    VALUES (2, 1, '2024-02-01 08:00:00', '', 'Refused', 'Morgens'), (3, 1, '2024-02-01 08:00:00', '', 'Given', NULL))");
  EXPECT_EQ(marks(at("19:00")), "--x- ---- xxxx ");
  EXPECT_EQ(marks(in_days(1)), "---- ---- ---- ");

  database.exec("UPDATE medication_administrations SET administered_by = x'00'");
  EXPECT_FALSE(sheet_of(1, at("19:00")));
}

TEST_F(MedicationPlan, TheNightsDoseIsGivenOnceOnEitherSideOfMidnight) {
  using std::chrono::days;
  take(give(add({.patient_id = 1, .name = "früh"}), 3, "Anna"));
  take(give(add({.patient_id = 1, .name = "spät"}), 3, "Anna"));
  database.exec(R"(UPDATE medication_administrations
    SET administered_at = iif(id = 1, '2024-01-31 23:50:00', '2024-02-01 00:30:00'))");
  EXPECT_EQ(marks(at("05:59")), "---x ---x ");
  EXPECT_EQ(marks(at("06:00")), "---- ---- ");
  EXPECT_EQ(marks(at("22:00")), "---- ---- ");
  EXPECT_EQ(marks(at("00:30") + days(1)), "---- ---- ");

  EXPECT_TRUE(has_turned(at("23:59") - days(1), at("00:00")));
  EXPECT_TRUE(has_turned(at("05:59"), at("06:00")));
  EXPECT_FALSE(has_turned(at("06:00"), at("23:59")));
}

TEST_F(MedicationPlan, TheSheetSaysWhatIsNotValidToday) {
  add({.patient_id = 1, .name = "A", .dosage = "5 mg", .end_date = in_days(0)});
  add({.patient_id = 1, .name = "B", .dosage = "5 mg", .route = "oral", .end_date = in_days(-1)});
  add({.patient_id = 1, .name = "C", .start_date = in_days(1)});
  add({.patient_id = 1, .name = "D", .start_date = in_days(1), .end_date = in_days(7)});
  std::vector<std::string> descriptions;
  for (const SheetRow& row : take(sheet_of(1, at("19:00")))) descriptions.push_back(row.description);
  EXPECT_EQ(descriptions, (std::vector<std::string>{"A (5 mg)", "B · oral  [bis 31.01.2024]", "C ()  [nicht aktiv]",
                                                    "D ()  [bis 08.02.2024]  [nicht aktiv]"}));
}
