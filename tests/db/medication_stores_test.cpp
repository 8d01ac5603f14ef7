#include <gtest/gtest.h>

#include "base/json.h"
#include "db/administration_db.h"
#include "db/all_stores.h"
#include "db/medication_db.h"
#include "db/prescription_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"

using base::take;
using db::with_store;
using db::administration_db::AdministrationDb;
using db::medication_db::MedicationDb;
using db::prescription_db::PrescriptionDb;
using models::administration::AdministrationStatus;
using models::medication::Medication;
using models::prescription::Prescription;
using models::prescription::PrescriptionStatus;
using namespace date::literals;
using namespace std::chrono_literals;

namespace {

class MedicationStores : public testing::Test {
 protected:
  MedicationStores() {
    take(db::open_all_stores());
    take(with_store(&db::patient_db::PatientDb::insert, support::patient("Zeder", "Ida")));
    take(with_store(&db::patient_db::PatientDb::insert, support::patient("Ahorn")));
  }

  std::int64_t add(const Medication& medication) { return take(with_store(&MedicationDb::insert, medication)); }
  std::int64_t prescribe(Prescription prescription) {
    prescription.issued_date = 2024_y / 1 / 1;
    if (!prescription.valid_until.ok()) prescription.valid_until = 2024_y / 3 / 1;
    return take(with_store(&PrescriptionDb::insert, prescription));
  }

  support::DataFolder folder;
  SQLite::Database database = folder.database();
};

}  // namespace

TEST_F(MedicationStores, APlanComesInTheOrderOfTheDayAndInItsExportShape) {
  add({.patient_id = 1, .name = "A", .timing = "morgens"});
  add({.patient_id = 1, .name = "B", .timing = "1-0-0-0"});
  add({.patient_id = 2, .name = "fremd"});
  add({.patient_id = 1,
       .name = "Ramipril",
       .timing = "abends",
       .scheduled_time = base::dates::parse_time("07:30"),
       .strength = "5 mg",
       .route = "",
       .frequency = "1x täglich",
       .end_date = date::local_days(2024_y / 1 / 31)});
  database.exec("UPDATE medications SET created_at = '2024-01-02 03:04:05', updated_at = '2024-01-02 03:04:05'");
  database.exec("UPDATE medications SET start_date = '1.2.', created_at = '31.01.2024' WHERE name = 'B'");

  const auto plan = take(with_store(&MedicationDb::get_by_patient, 1));
  ASSERT_EQ(plan.size(), 3u);
  EXPECT_EQ(base::json::compact(base::json::write(plan[0])),
            R"({"id":4,"patient_id":1,"name":"Ramipril","dosage":"","timing":"abends","scheduled_time":"07:30:00",)"
            R"("strength":"5 mg","route":"","frequency":"1x täglich","prescriber":null,"start_date":null,)"
            R"("end_date":"2024-01-31T00:00:00","notes":"","created_at":"2024-01-02T03:04:05",)"
            R"("updated_at":"2024-01-02T03:04:05"})");
  EXPECT_EQ(plan[0].structured_summary(), "Ramipril · 5 mg · 1x täglich");
  EXPECT_EQ(plan[0].timing_display(), "07:30 · abends");
  EXPECT_EQ(plan[1].timing_display(), "1-0-0-0");
  EXPECT_EQ(plan[1].start_date, std::nullopt);

  Medication changed = plan[0];
  changed.patient_id = 2;
  changed.created_at = {};
  changed.scheduled_time.reset();
  ASSERT_TRUE(with_store(&MedicationDb::update, changed, plan[0]));
  EXPECT_EQ(support::value(database,
                           "SELECT patient_id || ' ' || created_at || ' ' || (updated_at > created_at) || "
                           "(scheduled_time IS NULL) FROM medications WHERE id = 4"),
            "1 2024-01-02 03:04:05 11");
  EXPECT_FALSE(with_store(&MedicationDb::insert, Medication{.patient_id = 9, .name = "niemandes"}));
}

TEST_F(MedicationStores, OlderTablesGainTheirColumns) {
  database.exec(R"(DROP TABLE medications;
    CREATE TABLE medications (id INTEGER PRIMARY KEY, patient_id INTEGER, name TEXT, dosage TEXT, timing TEXT,
      notes TEXT, created_at TEXT, updated_at TEXT);
    INSERT INTO medications VALUES (1, 1, 'ASS', '', '', 'alt', '', ''), (2, 1, 'Marcumar', NULL, NULL, NULL, '', '');
    ALTER TABLE prescriptions DROP COLUMN diagnosis_text;)");
  EXPECT_EQ(take(with_store(&MedicationDb::get_by_patient, 1)).at(1).notes, "alt");
  database.exec("UPDATE medications SET end_date = '2024-01-31'");
  const Medication ended = take(with_store(&MedicationDb::get_by_patient, 1)).at(0);
  EXPECT_TRUE(ended.dosage.empty() && ended.valid_on(2024_y / 1 / 31) && !ended.valid_on(2024_y / 2 / 1));
  prescribe({.patient_id = 1, .diagnosis_text = "Gicht"});
  EXPECT_EQ(take(with_store(&PrescriptionDb::get_all)).at(0).diagnosis_text, "Gicht");
}

TEST_F(MedicationStores, ADoseFromElsewhereCountsWhenItWasGiven) {
  const auto id = add({.patient_id = 1, .name = "ASS"});
  const auto given = [&] {
    std::string moments;
    for (const auto& dose : take(with_store(&AdministrationDb::get_given, id, 2024_y / 3 / 1)))
      moments += base::dates::format(date::floor<std::chrono::seconds>(dose.administered_at)) + ";";
    return moments;
  };
  const auto store = [&](const char* moment) {
    db::execute(database,
                "INSERT INTO medication_administrations (medication_id, patient_id, administered_at, administered_by, "
                "status) VALUES (?1, 1, ?2, '', 'Given')",
                id, moment);
  };
  store("08:00");
  EXPECT_EQ(given(), "") << "nobody knows on which day";
  store("31.01.2024 08:00");
  store("2024-02-01 08:00:00");
  EXPECT_EQ(given(), "2024-02-01 08:00:00;") << "the last one before";
  for (const char* moment : {"2024-03-01 08:01", "1.3.2024 8.02", "2024-03-01T08:03:00+01:00", "2024-03-01T08:04Z",
                             "20.03.2024 08:05 Uhr", "2024-03-01"})
    store(moment);
  EXPECT_EQ(given(),
            "2024-03-01 08:01:00;2024-03-01 08:02:00;2024-03-01 08:03:00;2024-03-01 08:04:00;2024-03-01 12:00:00;"
            "2024-03-20 08:05:00;");
}

TEST_F(MedicationStores, ADoseBelongsToItsDayAndKeepsItsMedicine) {
  const auto id = add({.patient_id = 1, .name = "ASS"});
  const auto last_moment = date::local_days(2024_y / 3 / 1) + 24h - 500ms;
  auto doses = take(AdministrationDb::open());
  take(doses.insert({.medication_id = id, .patient_id = 1, .administered_at = last_moment}));
  take(doses.insert({.medication_id = id,
                     .patient_id = 1,
                     .administered_at = last_moment + 500ms,
                     .status = AdministrationStatus::Refused}));
  take(doses.insert({.medication_id = id, .patient_id = 2, .administered_at = last_moment}));
  EXPECT_EQ(
      support::value(database, "SELECT group_concat(administered_at) FROM medication_administrations WHERE id < 3"),
      "2024-03-01 23:59:59.500,2024-03-02 00:00:00");

  const auto given = take(doses.get_given(id, 2024_y / 3 / 1));
  ASSERT_EQ(given.size(), 2u);
  EXPECT_EQ(given[0].administered_at, last_moment);
  EXPECT_EQ(take(doses.get_given(id, 2024_y / 3 / 2)).size(), 2u) << "of an earlier day, the last";
  EXPECT_TRUE(take(doses.get_given(id + 1, 2024_y / 3 / 1)).empty());

  const auto removed = with_store(&MedicationDb::remove, id);
  ASSERT_FALSE(removed);
  EXPECT_NE(removed.error().text.find("Gaben dokumentiert"), std::string::npos);
  EXPECT_EQ(with_store(&MedicationDb::remove, add({.patient_id = 1, .name = "nie gegeben"})), 1);
}

TEST_F(MedicationStores, UsageStaysWithinWhatWasApprovedAndRevivesNothing) {
  using enum PrescriptionStatus;
  struct Case {
    PrescriptionStatus status;
    int used, approved, delta;
    const char* stored;
    bool used_up;
  };
  for (const Case& c : std::vector<Case>{{Active, 9, 10, 1, "10 used_up", true},
                                         {UsedUp, 10, 10, 1, "10 used_up", true},
                                         {UsedUp, 10, 10, -1, "9 active", false},
                                         {Active, 0, 10, -1, "0 active", false},
                                         {Active, 0, 0, -1, "0 used_up", true},
                                         {Cancelled, 1, 10, 1, "2 cancelled", false},
                                         {Expired, 9, 10, 1, "10 expired", true}}) {
    const auto id =
        prescribe({.patient_id = 1, .quantity_approved = c.approved, .quantity_used = c.used, .status = c.status});
    EXPECT_EQ(with_store(&PrescriptionDb::increment_usage, id, c.delta), c.used_up) << c.stored;
    EXPECT_EQ(support::value(database, "SELECT quantity_used || ' ' || status FROM prescriptions ORDER BY id DESC"),
              c.stored);
  }
  EXPECT_EQ(with_store(&PrescriptionDb::increment_usage, 99, 1).error().text, "Verordnung nicht gefunden.");
}

TEST_F(MedicationStores, PrescriptionsAreFoundByWordsAndByTheirEnd) {
  prescribe({.patient_id = 1, .valid_until = 2024_y / 3 / 16, .diagnosis_key = "I10.0"});
  prescribe({.patient_id = 2, .valid_until = 2024_y / 3 / 15, .doctor_name = "Dr. Zederbaum"});
  prescribe({.patient_id = 2, .prescription_number = "Zeder", .valid_until = 2024_y / 3 / 1});
  prescribe({.patient_id = 2, .valid_until = 2024_y / 2 / 29});
  prescribe({.patient_id = 2, .valid_until = 2024_y / 2 / 1, .status = PrescriptionStatus::Cancelled});
  for (const auto last_day : {2024_y / 2 / 29, 2024_y / 3 / 2})
    prescribe({.patient_id = 2, .valid_until = last_day, .status = PrescriptionStatus::UsedUp});
  const auto store = take(PrescriptionDb::open());
  using Ids = std::vector<std::int64_t>;
  EXPECT_EQ(store.get_overdue(2024_y / 3 / 1), Ids{4});
  EXPECT_EQ(store.get_expiring_soon(2024_y / 3 / 1, 14), (Ids{4, 3, 7, 2}));

  const auto found = take(store.search("zeder"));
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0].patient_name + ", " + found[1].patient_name, "Eva Ahorn, Ida Zeder");
  EXPECT_EQ(take(store.search("i10")).size(), 1u);

  // What another program left there still lists.
  database.exec(
      "UPDATE prescriptions SET patient_id = 7, status = NULL, notes = NULL, quantity_used = 'x' WHERE id = 5");
  EXPECT_EQ(take(store.search("")).at(0).patient_name, "ID 7");
  EXPECT_EQ(base::json::write(take(store.get_all()).at(0))["status"], "Active");
}
