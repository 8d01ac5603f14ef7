#include <gtest/gtest.h>

#include "base/csv.h"
#include "base/text.h"
#include "db/absence_db.h"
#include "db/all_stores.h"
#include "db/care_plan_db.h"
#include "db/contact_db.h"
#include "db/report_db.h"
#include "db/sis_db.h"
#include "db/vital_signs_db.h"
#include "db/with_store.h"
#include "db/wound_db.h"
#include "support/data_folder.h"
#include "support/patients.h"

using namespace date::literals;
using namespace db::absence_db;
using namespace db::care_plan_db;
using namespace db::contact_db;
using namespace db::report_db;
using namespace db::sis_db;
using namespace db::vital_signs_db;
using namespace db::wound_db;
using db::with_store;
using db::patient_db::PatientDb;
using models::care_plan::SisDimensionKey;
using models::sis::SISCareLevel;
using support::value;

namespace {

const base::dates::DateTime morning = *base::dates::parse_datetime("2024-05-01 08:30:00");
const base::dates::DateTime evening = *base::dates::parse_datetime("2024-05-01 19:00:00");

struct CareRecordStores : testing::Test {
  support::DataFolder folder;
  SQLite::Database database = folder.database();

  void SetUp() override {
    ASSERT_TRUE(db::open_all_stores());
    for (const char* name : {"Klein", "Groß"}) ASSERT_TRUE(with_store(&PatientDb::insert, support::patient(name)));
  }
};

SISRecord assessment(base::dates::Date day) {
  SISRecord record{.patient_id = 1, .assessment_date = day, .care_needs_level = "PG 3", .care_plan = "Plan"};
  for (const auto& topic : models::sis::topics) record.*topic.member = {SISCareLevel::Dependent, topic.key};
  record.mobility = {SISCareLevel::NotApplicable, "sagt \"nein\", \\\n"};
  record.recorded_at = record.created_at = record.updated_at = morning;
  return record;
}

WoundRecord wound() {
  WoundRecord record{.patient_id = 1, .width_cm = 2.1f, .length_cm = 2, .depth_cm = 1};
  base::for_each_field<WoundRecord>([&]<class Value>(const base::Field<WoundRecord, Value>& field) {
    if constexpr (std::same_as<Value, std::string>) record.*field.member = field.name;
  });
  record.recorded_at = record.created_at = record.updated_at = morning;
  record.compute_area_and_volume();
  return record;
}

}  // namespace

TEST_F(CareRecordStores, ListsContactsByRoleAndNameWhateverTheirOtherColumnsHold) {
  ContactDb store = *ContactDb::open();
  for (const auto& [role, name] : {std::pair{"Hausarzt", "Abel"}, {"Angehörige", "müller"}, {"Angehörige", "Zander"}})
    ASSERT_TRUE(store.insert({0, 1, role, name, " 030 ", "a@b", "tags", morning}));
  EXPECT_EQ(store.insert({.patient_id = 2, .name = "Fremd"}), 4);
  EXPECT_FALSE(store.insert({.patient_id = 9, .name = "Niemand"}));
  database.exec("UPDATE patient_contacts SET phone = NULL, created_at = 'gestern' WHERE id = 1");

  std::string listed;
  for (const auto& found : base::take(store.get_by_patient(1)))
    listed += fmt::format("{}|{}|{}|{};", found.name, found.phone, found.email, found.note);
  EXPECT_EQ(listed, "Zander| 030 |a@b|tags;müller| 030 |a@b|tags;Abel||a@b|tags;");
  EXPECT_TRUE(store.remove(2));
  EXPECT_EQ(value(database, "SELECT group_concat(id) FROM patient_contacts"), "1,3,4");
}

TEST_F(CareRecordStores, KnowsWhoIsAwayOnADayWithBothEnds) {
  AbsenceDb store = *AbsenceDb::open();
  ASSERT_TRUE(store.insert({0, 1, 2024_y / 5 / 1, 2024_y / 5 / 3, "Klinik", "Station 4"}));
  ASSERT_TRUE(store.insert({0, 1, 2024_y / 6 / 1, 2024_y / 6 / 1}));
  ASSERT_TRUE(store.insert({0, 2, 2024_y / 5 / 3, 2024_y / 5 / 3}));
  for (const auto& [day, first, all] : {std::tuple{2024_y / 4 / 30, 0u, ""},
                                        {2024_y / 5 / 1, 1u, "Eva Klein;"},
                                        {2024_y / 5 / 3, 1u, "Eva Klein;Eva Groß;"},
                                        {2024_y / 5 / 4, 0u, ""}}) {
    std::string names;
    for (const auto& away : base::take(store.all_active_on(day))) names += away.patient_name + ";";
    EXPECT_EQ(names, all) << day;
    EXPECT_EQ(store.active_on(1, day)->size(), first) << day;
  }

  database.exec("UPDATE patient_absences SET to_date = '05.03.2024' WHERE id = 2");
  const auto listed = *store.get_by_patient(1);
  ASSERT_EQ(listed.size(), 2u) << "a bad date hides nothing";
  EXPECT_EQ(listed[0].from_date, 2024_y / 6 / 1);
  EXPECT_EQ(listed[1].reason + listed[1].note, "KlinikStation 4");
}

TEST_F(CareRecordStores, KeepsAnAssessmentWholeAndWhenItWasCreated) {
  SISDb store = *SISDb::open();
  SISRecord record = assessment(2024_y / 3 / 5);
  ASSERT_TRUE(store.save(record));
  EXPECT_EQ(value(database, "SELECT household FROM sis_records"), R"({"level":"Dependent","description":"household"})");

  record.id = 1;
  record.notes = "geändert";
  record.created_at = record.updated_at = evening;
  ASSERT_TRUE(store.save(record, **store.get_by_id(1)));
  record.created_at = morning;
  EXPECT_EQ(store.get_all(), std::vector{record});

  for (const auto day : {2024_y / 9 / 1, 2023_y / 1 / 1}) ASSERT_TRUE(store.save(assessment(day)));
  const auto latest = *store.get_latest_references_for_patient(1, 2);
  ASSERT_EQ(latest.size(), 2u);
  EXPECT_EQ(std::pair(latest[0].id, latest[1].id), std::pair(2l, 1l));
  EXPECT_TRUE(store.get_by_patient(2)->empty());
}

TEST_F(CareRecordStores, ForgivesAnUnreadableTopicButNoUnreadableDate) {
  SISDb store = *SISDb::open();
  ASSERT_TRUE(store.save(assessment(2024_y / 3 / 5)));
  for (const char* stored : {"{}", "kaputt", R"({"level":"dependent","description":"x"})"}) {
    db::execute(database, "UPDATE sis_records SET social = ?1", stored);
    EXPECT_EQ(store.get_by_patient(1)->at(0).social, SISDimension{}) << stored;
  }
  database.exec("UPDATE sis_records SET assessment_date = '5.3.2024'");
  EXPECT_FALSE(store.get_by_patient(1));
}

TEST(CareRecordExport, GivesEachTopicTwoNamedCellsAndReadsBack) {
  SISRecord record = assessment(2024_y / 3 / 5);
  EXPECT_EQ(base::json::read<SISRecord>(base::json::write(record)), record);
  record.mobility.description = "";
  const auto lines = base::text::split(base::csv::write(std::vector{record}), '\n');
  EXPECT_TRUE(
      lines[0].starts_with("id,patient_id,assessment_date,mobility_level,mobility_description,nutrition_level"));
  EXPECT_TRUE(lines[1].starts_with("0,1,2024-03-05,NotApplicable,,Dependent,nutrition,")) << lines[1];
  for (const int line : {0, 1}) EXPECT_EQ(base::text::split(lines[line], ',').size(), 31u);
}

TEST(CareRecordExport, WritesAWoundInSinglePrecision) {
  WoundRecord record = wound();
  EXPECT_EQ(base::json::write(record)["area_cm2"].dump(), "4.2");
  record.width_cm = 3;
  record.compute_area_and_volume();
  EXPECT_EQ(base::json::write(record)["estimated_volume_cm3"].dump(), "3.1415927");
  EXPECT_EQ(base::json::read<WoundRecord>(base::json::write(record)), record);
}

TEST_F(CareRecordStores, StoresAReviewWithThePlansDateOrNotAtAll) {
  CarePlanDb store = *CarePlanDb::open();
  EXPECT_FALSE(store.get_plan(1)->last_review);
  EXPECT_EQ(store.add_review({0, 2, 2024_y / 5 / 1, "Ute", "gut"}), 1) << "the review's id, not the new header's";
  const base::dates::Date tomorrow = base::dates::days_after(base::dates::today(), 1);
  ASSERT_TRUE(store.save_plan({1, 2024_y / 1 / 1, tomorrow, false, "alt"}));
  ASSERT_TRUE(store.add_review({0, 1, 2024_y / 5 / 1})) << "takes the place of a date that was mistyped";
  ASSERT_TRUE(store.add_review({0, 1, 2023_y / 5 / 1})) << "entered late";
  EXPECT_EQ(store.add_review({0, 1, tomorrow}).error().text, "Das Datum der Überprüfung liegt in der Zukunft.");
  ASSERT_TRUE(store.describe_plan(*store.get_plan(1), "neu", true));
  const CarePlan plan = *store.get_plan(1);
  EXPECT_EQ(std::tie(plan.period_start, plan.last_review, plan.patient_involved, plan.situation),
            std::tuple(2024_y / 1 / 1, 2024_y / 5 / 1, true, "neu"));

  database.exec("CREATE TRIGGER full BEFORE UPDATE ON care_plans BEGIN SELECT RAISE(ABORT, 'voll'); END");
  EXPECT_FALSE(store.add_review({0, 1, 2024_y / 7 / 1}));
  EXPECT_EQ(store.get_reviews(1)->size(), 2u);
}

TEST_F(CareRecordStores, BeginsAPlanWithItsFirstGoal) {
  CarePlanDb store = *CarePlanDb::open();
  ASSERT_TRUE(store.insert_entry({.patient_id = 1, .goal = "Gehen"}));
  EXPECT_EQ(value(database, "SELECT period_start FROM care_plans"), base::dates::format(base::dates::today()));
  // As an older version left it: goals without a plan.
  database.exec("DELETE FROM care_plans; UPDATE care_plan_entries SET created_at = '2024-12-01 12:00:00'");
  EXPECT_EQ(store.get_plan(1)->period_start, 2024_y / 12 / 1);
  ASSERT_TRUE(store.add_review({0, 1, 2025_y / 5 / 1}));
  EXPECT_EQ(value(database, "SELECT period_start FROM care_plans"), "2024-12-01");
}

TEST_F(CareRecordStores, ClosesAGoalWithoutTouchingWhatElseItHolds) {
  CarePlanDb store = *CarePlanDb::open();
  CarePlanEntry entry{0, 1, SisDimensionKey::ToiletUse, "Ziel", "Üben", "Ute", 2025_y / 2 / 1};
  entry.id = *store.insert_entry(entry);
  entry.goal = "Neues Ziel";
  ASSERT_TRUE(store.update_entry(entry, **store.get_entry(entry.id)));
  EXPECT_FALSE(store.set_entry_status(CarePlanEntry{.id = entry.id}, CarePlanEntryStatus::Abgeschlossen));
  EXPECT_TRUE(store.set_entry_status(**store.get_entry(entry.id), CarePlanEntryStatus::Abgeschlossen));
  EXPECT_EQ(value(database,
                  "SELECT printf('%s %s %s %s %s %s', dimension, goal, measures, responsible_staff, target_date, "
                  "status) FROM care_plan_entries"),
            "toilet_use Neues Ziel Üben Ute 2025-02-01 abgeschlossen");

  database.exec("UPDATE care_plan_entries SET dimension = 'Mobility', status = 'erledigt', target_date = '1.2.2025'");
  const CarePlanEntry read = store.get_entries(1)->at(0);
  EXPECT_EQ(read.dimension, SisDimensionKey::Other);
  EXPECT_EQ(read.status, CarePlanEntryStatus::Offen);
  EXPECT_FALSE(read.target_date);
  EXPECT_TRUE(store.delete_entry(entry.id));
  EXPECT_FALSE(store.update_entry(entry, read));
}

TEST_F(CareRecordStores, KeepsAWoundWholeAndWhenItWasCreated) {
  WoundDb store = *WoundDb::open();
  WoundRecord record = wound();
  ASSERT_TRUE(store.save(record));
  EXPECT_EQ(value(database, "SELECT quote(photo_capture_date) FROM wound_records"), "''");
  record.id = 1;
  EXPECT_EQ(store.get_all(), std::vector{record});

  ASSERT_TRUE(store.save(wound()));
  record.photo_capture_date = record.recorded_at = record.created_at = evening;
  ASSERT_TRUE(store.save(record, **store.get_by_id(1)));
  record.created_at = morning;
  EXPECT_EQ(store.get_by_patient(1)->front(), record);
  EXPECT_TRUE(store.remove(1));

  database.exec("UPDATE wound_records SET width_cm = NULL");
  EXPECT_FALSE(store.get_by_patient(1));
  EXPECT_TRUE(store.get_by_patient(2)) << "a bad row troubles its own patient only";
}

TEST_F(CareRecordStores, GivesOldTablesTheirNewerColumns) {
  ASSERT_TRUE(WoundDb::open()->save(wound()));
  const VitalSignReading reading{0, 1, 120, 80, 72, 36.6, 95, 97, 70.5, 0, "wohl", morning, evening, "Ute"};
  ASSERT_TRUE(with_store(&VitalSignsDb::insert, reading));
  VitalSignReading expected = reading;
  expected.id = 1;
  EXPECT_EQ(VitalSignsDb::open()->get_by_patient(1), std::vector{expected});
  for (const std::string column :
       {"photo_capture_date", "photo_type", "photo_description", "area_cm2", "estimated_volume_cm3", "overlay_data"})
    database.exec("ALTER TABLE wound_records DROP COLUMN " + column);
  for (const std::string column : {"weight", "pain_level", "recorded_by"})
    database.exec("ALTER TABLE vital_signs DROP COLUMN " + column);

  const WoundRecord old = with_store(&WoundDb::get_all)->at(0);
  EXPECT_EQ(std::tie(old.width_cm, old.photo_type, old.area_cm2), std::tuple(2.1f, "Standard", 0.f));
  expected.weight = expected.pain_level = std::nullopt;
  expected.recorded_by = "";
  EXPECT_EQ(VitalSignsDb::open()->get_by_patient(1), std::vector{expected});
}

TEST_F(CareRecordStores, ListsReportsNewestFirst) {
  ReportDb store = *ReportDb::open();
  const CareReport alarm{1, "1", "System", "2025-03-01 07:05:00", "Fieber", "System-Alarm"};
  const CareReport note{2, "12", "", "2025-03-01", "Ruhig"};  // written by hand later that day
  for (const char* patient : {"3", "4", "1"}) ASSERT_TRUE(store.save({.patient_id = patient}));
  for (const CareReport& report : {alarm, note}) ASSERT_TRUE(store.save(report, **store.get_by_id(report.id)));
  const CareReport fall{3, "1", "Ute", "2025-02-28", "Sturz im Bad"};
  ASSERT_TRUE(store.save(fall, **store.get_by_id(3)));
  EXPECT_EQ(store.get_all(), (std::vector{note, alarm, fall}));
  EXPECT_EQ(store.get_latest_for_patient(1, 1), std::vector{fall}) << "an alarm hides nothing";
  EXPECT_TRUE(store.remove(2));
  EXPECT_FALSE(store.save(note, note));

  const GeneratedReport latest{1, "Budgetübersicht", "CSV", "{}", "b.csv", 120, 3, evening};
  EXPECT_EQ(store.save_generated_report(latest), 1);
  EXPECT_EQ(store.save_generated_report({.created_at = morning}), 2);
  EXPECT_EQ(store.get_generated_reports(1), std::vector{latest});
}

TEST_F(CareRecordStores, LetsAPatientGoWithTheDocumentationOnceContactsAndAbsencesAreGone) {
  ASSERT_TRUE(with_store(&ContactDb::insert, PatientContact{.patient_id = 1, .name = "Ute"}));
  ASSERT_TRUE(with_store(&AbsenceDb::insert, PatientAbsence{0, 1, 2024_y / 5 / 1, 2024_y / 5 / 3}));
  ASSERT_TRUE(SISDb::open()->save(assessment(2024_y / 3 / 5)));
  ASSERT_TRUE(with_store(&CarePlanDb::add_review, CarePlanReview{0, 1, 2024_y / 5 / 1}));
  ASSERT_TRUE(WoundDb::open()->save(wound()));
  ASSERT_TRUE(with_store(&VitalSignsDb::insert, VitalSignReading{.patient_id = 1}));
  ASSERT_TRUE(ReportDb::open()->save({.patient_id = "1"}));
  // A reminder of the patient's, one of somebody else's, and what a person has typed.
  database.exec(R"(INSERT INTO tasks (patient_id, title, source, created_at, updated_at) VALUES
    (1, '', 'erinnerung', '', ''), (2, '', 'erinnerung', '', ''), (1, '', 'manuell', '', ''))");
  const auto left_after_deleting = [&] {
    const bool deleted = db::patient_db::delete_with_records(**db::open_connection(data_dir::db_path()), 1).has_value();
    std::string counts = deleted ? "deleted " : "kept ";
    for (const std::string table : {"patients", "sis_records", "wound_records", "vital_signs", "care_reports", "tasks"})
      counts += value(database, "SELECT count(*) FROM " + table);
    return counts;
  };
  EXPECT_EQ(left_after_deleting(), "kept 211113");
  ASSERT_TRUE(with_store(&ContactDb::remove, 1));
  EXPECT_EQ(left_after_deleting(), "kept 211113");
  ASSERT_TRUE(with_store(&AbsenceDb::remove, 1));
  EXPECT_EQ(left_after_deleting(), "deleted 100012");
}
