#include <gtest/gtest.h>

#include "base/csv.h"
#include "base/json.h"
#include "db/shift_db.h"
#include "db/task_db.h"
#include "db/visit_db.h"
#include "support/planning.h"

namespace {

using base::take;
using db::deployment_db::DeploymentDb;
using db::shift_db::ShiftDb;
using db::staff_db::StaffDb;
using db::task_db::TaskDb;
using db::visit_db::VisitDb;
using models::staff::StaffMember;
using support::day;
using Days = std::vector<models::deployment::DayCount>;

class PlanningStores : public testing::Test, protected support::Planning {};

TEST_F(PlanningStores, AMemberIsStoredAndExportedWithUnshiftedTimes) {
  auto member = take(base::json::read<StaffMember>(take(base::json::parse(
      R"([7, "Ute", "Öz", "PDL", "1", "e", "q", " Wund , ,PDL,", "ik", "a", "s", "2", "10115", "c", "eins, zwei",
          false, "usr-1", "2025-03-01T09:15:00.75+01:00", "2025-03-02T08:15:00Z"])"))));
  member.id = take(staff.insert(member));
  EXPECT_EQ(value("SELECT created_at || sync_token FROM staff WHERE id = 3"), "2025-03-01 08:15:00usr-1");
  const StaffMember stored = take(staff.get_by_id(3)).value();
  EXPECT_EQ(stored.qual_list(), (std::vector<std::string>{"Wund", "PDL"}));
  EXPECT_TRUE(base::csv::write(std::vector{stored})
                  .ends_with("\n3,Ute,Öz,PDL,1,e,q,\" Wund , ,PDL,\",ik,a,s,2,10115,c,\"eins, zwei\",false,usr-1,"
                             "2025-03-01T08:15:00Z,2025-03-02T08:15:00Z\n"));

  member.sync_token = "usr-2";
  member.created_at = member.updated_at;
  EXPECT_EQ(take(staff.update(member)), 1);
  EXPECT_EQ(value("SELECT created_at || sync_token FROM staff WHERE id = 3"), "2025-03-01 08:15:00usr-1");
  EXPECT_EQ(value("SELECT group_concat(action || entity_id || new_value) FROM audit_log"), "create3Ute,update3Ute");
}

TEST_F(PlanningStores, TheOfficeChangesOnlyTheDetailsOfAMember) {
  database.exec("UPDATE staff SET qualifications = 'Wund', city = 'Ulm', active = 0, phone = NULL WHERE id = 1");
  const std::string kept =
      "SELECT qualifications || city || active || sync_token || created_at FROM staff WHERE id = 1";
  const std::string before = value(kept);
  EXPECT_EQ(take(staff.get_by_id(1))->phone, "");
  ASSERT_TRUE(staff.save_details({.id = 1, .first_name = "Anne", .last_name = "Meier", .phone = "110"},
                                 *take(staff.get_by_id(1))));
  EXPECT_EQ(value(kept), before);
  EXPECT_EQ(take(staff.get_rows()).front().phone, "110");
  EXPECT_EQ(take(staff.get_active_staff()).size(), 1u);
  EXPECT_FALSE(staff.save_details({.id = 9, .first_name = "Nie", .last_name = "Mand"}));
}

TEST_F(PlanningStores, AMemberComesWithATokenOrNotAtAll) {
  const std::string token = take(staff.sync_token_of(1));
  EXPECT_EQ(value("SELECT sync_token FROM staff WHERE id = 1"), token);
  database.exec("UPDATE staff SET sync_token = '' WHERE id = 2");
  const std::string made = take(staff.sync_token_of(2));
  EXPECT_EQ(made.size(), 36u);
  EXPECT_EQ(take(staff.sync_token_of(2)), made);

  database.exec("CREATE TRIGGER refuse BEFORE UPDATE ON staff BEGIN SELECT RAISE(ABORT, 'nein'); END");
  EXPECT_FALSE(staff.save_details({.first_name = "Ute", .last_name = "Öz"}));
  EXPECT_EQ(value("SELECT count(*) FROM staff"), "2");
}

TEST_F(PlanningStores, AMemberWithVisitsStays) {
  plan(1, 1, "2025-03-04", "08:00", "09:00");
  EXPECT_FALSE(staff.remove(1));
  take(take(ShiftDb::open()).upsert_shift(2, day("2025-03-09"), "nacht", ""));
  EXPECT_FALSE(staff.remove(2));
  database.exec("DELETE FROM shifts");
  EXPECT_EQ(take(staff.remove(2)), 1);
  EXPECT_FALSE(deployments.save({.staff_id = 2, .patient_id = 1}));
}

TEST_F(PlanningStores, AnOlderTableOfVisitsIsReadAndExported) {
  database.exec(R"(DROP TABLE deployments;
    CREATE TABLE deployments (id INTEGER PRIMARY KEY, staff_id, patient_id, service_date, start_time, end_time, status,
      notes, created_at, updated_at);
    INSERT INTO deployments VALUES (1, 1, 2, '2025-03-04', '08:00', '09:00', 'offen', NULL, '2025-03-01 07:00:00',
      '2025-03-02 07:00:00'))");
  EXPECT_EQ(base::json::compact(base::json::write(take(take(DeploymentDb::open()).get_all()))),
            R"([{"id":1,"staff_id":1,"patient_id":2,"service_date":"2025-03-04","start_time":"08:00",)"
            R"("end_time":"09:00","status":"offen","notes":"","travel_time_minutes":0,"break_time_minutes":0,)"
            R"("created_at":"2025-03-01T07:00:00","updated_at":"2025-03-02T07:00:00"}])");
}

TEST_F(PlanningStores, AVisitIsNotDoneBeforeItsDay) {
  const auto tomorrow = base::dates::format(base::dates::days_after(base::dates::today(), 1));
  plan(1, 1, tomorrow, "08:00", "09:00");
  const auto visit = take(deployments.row_of(1)).value();
  const auto outcomes = {deployments.set_status(visit, "erledigt"), take(VisitDb::open())
                                                                        .confirm({.deployment_id = 1,
                                                                                  .patient_id = 1,
                                                                                  .staff_id = 1,
                                                                                  .visit_date = tomorrow,
                                                                                  .start_time = "08:00",
                                                                                  .end_time = "09:00"})};
  for (const auto& outcome : outcomes) {
    ASSERT_FALSE(outcome);
    EXPECT_EQ(outcome.error().text, "Dieser Einsatz ist erst am " + tomorrow + ".");
  }
  EXPECT_EQ(value("SELECT status || (SELECT count(*) FROM visit_confirmations) FROM deployments"), "geplant0");
  EXPECT_TRUE(deployments.set_status(visit, "storniert"));
  database.exec("UPDATE deployments SET service_date = date('now', 'localtime')");
  EXPECT_TRUE(deployments.set_status(take(deployments.row_of(1)).value(), "erledigt"));
}

TEST_F(PlanningStores, NothingIsDecidedFromAnOlderStatus) {
  const std::string today = base::dates::format(base::dates::today());
  for (const char* start : {"08:00", "10:00"}) plan(1, 1, today, start, "11:00");
  auto visits = take(VisitDb::open());
  const auto decisions = [&](const models::deployment::DeploymentRow& seen) {
    const auto other = take(deployments.row_of(2)).value();
    return std::vector{deployments.expect_status(seen),
                       deployments.set_status(seen, "storniert"),
                       deployments.set_status(seen, "geplant"),
                       deployments.move_to_date(seen, today),
                       deployments.swap_times(seen, other),
                       deployments.swap_times(other, seen),
                       visits.confirm({.deployment_id = 1,
                                       .patient_id = 1,
                                       .staff_id = 1,
                                       .visit_date = today,
                                       .start_time = "08:00",
                                       .end_time = "11:00"},
                                      {}, seen.status),
                       deployments.remove(seen)};
  };
  for (const auto& [shown, stored] :
       {std::pair{"geplant", "erledigt"}, {"storniert", "geplant"}, {"geplant", "storniert"}}) {
    SCOPED_TRACE(stored);
    db::execute(database, "UPDATE deployments SET status = ?1 WHERE id = 1", shown);
    const auto seen = take(deployments.row_of(1)).value();
    db::execute(database, "UPDATE deployments SET status = ?1 WHERE id = 1", stored);
    for (const auto& decided : decisions(seen)) EXPECT_FALSE(decided);
    EXPECT_EQ(value("SELECT status || start_time FROM deployments"), stored + std::string("08:00"));
  }
  EXPECT_TRUE(deployments.remove(take(deployments.row_of(1)).value()));
}

TEST_F(PlanningStores, AVisitLeavesItsStatusBehindWhenItMoves) {
  const auto day_from_now = [](int days) { return base::dates::days_after(base::dates::today(), days); };
  struct Case {
    const char* status;
    int from, to;
    std::int64_t patient;
    const char* then;  // nothing where it stays as it is
  };
  for (const Case& each : {Case{"storniert", -1, 1, 1, "geplant"}, Case{"storniert", -1, 0, 1, "geplant"},
                           Case{"storniert", 1, -1, 1, "storniert"}, Case{"storniert", 0, 0, 2, "geplant"},
                           Case{"storniert", -1, -1, 2, "storniert"}, Case{"geplant", 0, 1, 2, "geplant"},
                           Case{"erledigt", -1, -1, 1, "erledigt"}, Case{"erledigt", -1, 0, 1, nullptr},
                           Case{"erledigt", -1, -1, 2, nullptr}}) {
    SCOPED_TRACE(fmt::format("{} {} {} {}", each.status, each.from, each.to, each.patient));
    for (const bool dragged : {false, true}) {
      if (dragged && each.patient == 2) continue;
      database.exec("DELETE FROM deployments");
      plan(1, 1, base::dates::format(day_from_now(each.from)), "08:00", "09:00", each.status);
      const std::int64_t stored = std::stoll(value("SELECT id FROM deployments"));
      const auto visit = take(deployments.row_of(stored)).value();
      const auto moved = dragged ? deployments.move_to_date(visit, base::dates::format(day_from_now(each.to)))
                                 : deployments.save({.id = stored,
                                                     .staff_id = 2,
                                                     .patient_id = each.patient,
                                                     .service_date = day_from_now(each.to),
                                                     .start_time = "10:00"},
                                                    visit);
      EXPECT_EQ(moved.has_value(), each.then != nullptr);
      EXPECT_EQ(value("SELECT status || service_date FROM deployments"),
                each.then ? each.then + base::dates::format(day_from_now(each.to)) : each.status + visit.service_date);
    }
  }
  EXPECT_FALSE(deployments.save({.id = 99, .staff_id = 2, .patient_id = 1}));

  support::WallClock::turn_to(std::chrono::hours(0));
  for (const auto& [end, status] : {std::pair("23:00", "storniert"), {"06:00", "geplant"}}) {
    database.exec("DELETE FROM deployments");
    plan(1, 1, base::dates::format(day_from_now(-1)), "22:00", end, "storniert");
    auto handed_over = take(deployments.get_all()).front();
    handed_over.staff_id = 2;
    ASSERT_TRUE(deployments.save(handed_over, *take(deployments.row_of(handed_over.id))));
    EXPECT_EQ(value("SELECT status FROM deployments"), status) << "last night until " << end;
  }

  database.exec("DELETE FROM deployments");
  plan(1, 1, base::dates::format(base::dates::today()), "08:00", "09:00", "storniert");
  auto noted = take(deployments.get_all()).front();
  noted.notes = "Krankenhaus";
  ASSERT_TRUE(deployments.save(noted, *take(deployments.row_of(noted.id))));
  EXPECT_EQ(value("SELECT status || notes FROM deployments"), "storniertKrankenhaus");
  noted.patient_id = 2;
  ASSERT_TRUE(deployments.save(noted, *take(deployments.row_of(noted.id))));
  EXPECT_EQ(value("SELECT status FROM deployments"), "geplant");
}

TEST_F(PlanningStores, AConfirmationHoldsOnlyWithItsVisit) {
  const auto visits = take(VisitDb::open());
  for (const auto& [change, holds] :
       std::map<std::string, std::size_t>{{"UPDATE deployments SET start_time = '10:00'", 1},
                                          {"UPDATE deployments SET status = 'geplant'", 0},
                                          {"UPDATE deployments SET status = 'storniert'", 0},
                                          {"UPDATE deployments SET service_date = '2025-03-05'", 0},
                                          {"UPDATE deployments SET patient_id = 2", 0},
                                          {"DELETE FROM deployments", 1}}) {
    SCOPED_TRACE(change);
    database.exec("DELETE FROM deployments; DELETE FROM visit_confirmations");
    plan(1, 1, "2025-03-04", "08:00", "09:00", "erledigt");
    database.exec(
        "INSERT INTO visit_confirmations (deployment_id, patient_id, visit_date) "
        "SELECT id, 1, service_date FROM deployments");
    database.exec(change);
    EXPECT_EQ(take(visits.count_per_day(day("2025-03-01"), day("2025-03-31"))).size(), holds);
    EXPECT_EQ(take(visits.get_visits_for_date("2025-03-04")).size(), holds);
    EXPECT_EQ(take(visits.get_visits_for_patient(1)).size(), holds);
    if (const auto visit = take(deployments.row_of(std::stoll(value("SELECT ifnull(max(id), 0) FROM deployments")))))
      take(deployments.remove(*visit));
    EXPECT_EQ(take(visits.get_visits_for_patient(1)).size(), holds) << "nor does it come back without it";
  }
  plan(1, 2, "2025-03-04", "08:00", "09:00", "storniert");
  database.exec(
      "INSERT INTO visit_confirmations (deployment_id, patient_id, visit_date) "
      "SELECT id, 2, service_date FROM deployments");
  take(take(db::patient_db::PatientDb::open()).remove(2));
  EXPECT_TRUE(take(visits.get_visits_for_date("2025-03-04")).empty()) << "nor without its patient";
}

TEST_F(PlanningStores, AConfirmationTellsTheCorrectedTimesAndMember) {
  for (const char* start : {"08:00", "10:00"}) plan(1, 1, "2025-03-04", start, "11:00", "erledigt");
  database.exec(R"(INSERT INTO visit_confirmations (deployment_id, patient_id, visit_date, confirmed_by)
    SELECT id, 1, service_date, 'Tochter' FROM deployments;
    UPDATE visit_confirmations SET visit_date = '2025-03-03' WHERE id = 2)");
  const auto seen = [&](std::int64_t id) { return take(deployments.row_of(id)).value(); };
  ASSERT_TRUE(deployments.save({.id = 1,
                                .staff_id = 2,
                                .patient_id = 1,
                                .service_date = day("2025-03-04"),
                                .start_time = "08:20",
                                .end_time = "09:10"},
                               seen(1)));
  const std::string told =
      "SELECT group_concat(printf('%s %s %s %s %s', ifnull(staff_id, 0), staff_name, start_time, end_time, "
      "confirmed_by)) "
      "FROM visit_confirmations";
  EXPECT_EQ(value(told), "2 Bernd Schulz 08:20 09:10 Tochter,0    Tochter");
  ASSERT_TRUE(deployments.swap_times(seen(1), seen(2)));
  EXPECT_EQ(value(told), "2 Bernd Schulz 10:00 11:00 Tochter,0    Tochter") << "one of another day is the past";
}

TEST_F(PlanningStores, AVisitThatWasDoneGetsNoTimeThatIsYetToCome) {
  const std::string today = base::dates::format(base::dates::today());
  plan(1, 1, today, "00:00", "00:10", "erledigt");
  plan(2, 2, today, "23:59", "00:30");
  const auto done = take(deployments.row_of(1)).value(), late = take(deployments.row_of(2)).value();
  models::deployment::Deployment moved = take(deployments.get_all()).front();
  moved.start_time = "23:59";
  for (const auto& outcome :
       {deployments.save(moved, done), deployments.swap_times(done, late), deployments.swap_times(late, done)})
    EXPECT_TRUE(!outcome && outcome.error().text.find("23:59") != std::string::npos);
  EXPECT_EQ(value("SELECT group_concat(start_time || status) FROM deployments"), "00:00erledigt,23:59geplant");
  moved.start_time = "00:05";
  EXPECT_TRUE(deployments.save(moved, done));
}

TEST_F(PlanningStores, TimesAreSwappedInBothVisitsOrInNone) {
  plan(1, 1, "2025-03-04", "08:00", "09:00");
  plan(2, 2, "2025-03-05", "10:00", "10:30");
  const std::string times = "SELECT group_concat(service_date || ' ' || start_time || end_time) FROM deployments";
  const auto seen = [&](std::int64_t id) { return take(deployments.row_of(id)).value(); };
  const auto first = seen(1);
  ASSERT_TRUE(deployments.swap_times(first, seen(2)));
  const std::string swapped = "2025-03-04 10:0010:30,2025-03-05 08:0009:00";
  EXPECT_EQ(value(times), swapped);
  EXPECT_FALSE(deployments.swap_times(first, seen(2))) << "it is no longer at that time";
  database.exec(
      "CREATE TRIGGER refuse BEFORE UPDATE ON deployments WHEN old.id = 2 BEGIN SELECT RAISE(ABORT, 'n'); END");
  EXPECT_FALSE(deployments.swap_times(seen(1), seen(2)));
  EXPECT_EQ(value(times), swapped);
}

TEST_F(PlanningStores, TheOverviewCountsEveryVisitAndListsTheFilteredDays) {
  plan(1, 1, "2025-03-05", "09:00", "10:00", "offen");
  plan(2, 2, "2025-03-05", "07:30", "08:00", "erledigt");
  plan(1, 2, "2025-03-04", "08:00", "09:00", "storniert");
  EXPECT_EQ(take(deployments.overview({})).days, (Days{{"2025-03-04", 1}, {"2025-03-05", 2}}));
  EXPECT_EQ(take(deployments.overview({.now = base::dates::parse_datetime("2025-03-04 12:00:00")})).days,
            (Days{{"2025-03-04", 1}}));
  const auto of_bernd = take(deployments.overview({.staff_id = 2}));
  EXPECT_EQ(of_bernd.days, (Days{{"2025-03-05", 1}}));
  EXPECT_EQ((std::array{of_bernd.planned, of_bernd.done, of_bernd.cancelled}), (std::array<std::int64_t, 3>{1, 1, 1}));
  EXPECT_EQ(take(deployments.rows_of("2025-03-05", {})).front().patient_name, "Otto Krause");
  EXPECT_EQ(take(deployments.rows_of("2025-03-05", {.staff_id = 1})).size(), 1u);

  // This connection does not keep foreign keys.
  database.exec("DELETE FROM patients WHERE id = 2; DELETE FROM staff WHERE id = 1");
  const auto left = take(deployments.overview({}));
  EXPECT_EQ(left.total(), 1);
  EXPECT_EQ(left.days, (Days{{"2025-03-05", 1}}));
  EXPECT_EQ(take(deployments.rows_of("2025-03-05", {})).at(0).staff_name, "Nicht zugewiesen");
}

TEST_F(PlanningStores, AVisitHasOneConfirmationAndIsDoneWithIt) {
  plan(1, 1, "2025-03-04", "08:00", "09:00", "storniert");
  auto visits = take(VisitDb::open());
  models::visit::VisitConfirmation visit{.deployment_id = 1,
                                         .patient_id = 1,
                                         .staff_id = 1,
                                         .visit_date = "2025-03-04",
                                         .start_time = "08:00",
                                         .end_time = "09:00"};
  ASSERT_TRUE(visits.confirm(visit, {}, "storniert"));
  visit.confirmed_by = "Tochter";
  EXPECT_FALSE(visits.confirm(visit, {}, "erledigt")) << "somebody else has done so";
  ASSERT_TRUE(visits.confirm(visit, take(visits.confirmation_of(1)), "erledigt"));
  EXPECT_EQ(value("SELECT status FROM deployments"), "erledigt");

  visit.deployment_id = 2;
  EXPECT_FALSE(visits.confirm(visit));
  visit.deployment_id.reset();
  visit.start_time = "14:00";
  EXPECT_TRUE(visits.confirm(visit) && visits.confirm(visit));
  EXPECT_EQ(take(visits.count_per_day(day("2025-03-01"), day("2025-03-04"))), (Days{{"2025-03-04", 3}}));
  EXPECT_EQ(take(visits.get_visits_for_date("2025-03-04")).front().confirmed_by, "Tochter");
  EXPECT_EQ(take(visits.get_visits_for_patient(1)).front().start_time, "14:00");
}

TEST_F(PlanningStores, AShiftIsHeldOnce) {
  auto shifts = take(ShiftDb::open());
  const auto assign = [&](const char* note, const char* seen) {
    return shifts.upsert_shift(1, day("2025-03-09"), "nacht", note, seen).has_value();
  };
  EXPECT_TRUE(assign("", "") && assign("Auto", ""));
  EXPECT_FALSE(assign("", "") || assign("Rad", "Bus")) << "over a note that nobody here has seen";
  EXPECT_TRUE(assign("Auto", "") && assign("", "Auto"));
  for (const char* date : {"2025-03-02", "2025-03-09", "2025-03-10"})
    take(shifts.upsert_shift(1, day(date), "frueh", ""));
  const auto week = take(shifts.get_shifts_in_range(day("2025-03-03"), day("2025-03-09")));
  ASSERT_EQ(week.size(), 2u);
  EXPECT_EQ(std::tuple(week[1].id, week[1].shift_type, week[1].notes), std::tuple(1, "nacht", ""));
  take(staff.set_active(1, false));
  EXPECT_FALSE(assign("", "") || shifts.upsert_shift(1, day("2025-03-09"), "spaet", ""));
}

TEST_F(PlanningStores, OpenTasksAreReadDespiteDamage) {
  auto tasks = take(TaskDb::open());
  for (const char* title : {"a", "b", "c"}) take(tasks.insert({.patient_id = 2, .title = title}));
  database.exec("UPDATE tasks SET due_date = '04.03.2025', description = NULL, created_at = 'gestern'");
  EXPECT_EQ(take(tasks.complete(1)), 1);
  EXPECT_EQ(take(tasks.remove(2)), 1);
  const auto open = take(tasks.get_open());
  ASSERT_EQ(open.size(), 1u);
  EXPECT_EQ(open[0].title, "c");
  EXPECT_FALSE(open[0].due_date);
  EXPECT_EQ(value("SELECT group_concat(status) FROM tasks"), "erledigt,offen");
  EXPECT_EQ(take(tasks.patient_names()), (std::map<std::int64_t, std::string>{{2, "Krause, Otto"}}));
}

}  // namespace
