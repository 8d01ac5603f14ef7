#include <regex>

#include <gtest/gtest.h>

#include <fmt/format.h>

#include "business/planning/calendar.h"
#include "business/planning/deployment_list.h"
#include "business/planning/roster.h"
#include "business/planning/task_rules.h"
#include "db/task_db.h"
#include "db/with_store.h"
#include "support/pdf.h"
#include "support/planning.h"

namespace {

namespace roster = business::roster;
using base::take;
using business::deployment_list::Line;
using business::deployment_list::Listing;
using business::task_rules::generate_reminder_tasks;
using models::task::Task;
using support::day;
using Texts = std::vector<std::string>;

class Planning : public testing::Test, protected support::Planning {
 protected:
  void assign(std::int64_t member, const char* date, const char* shift, const char* note = "") {
    take(db::with_store(&db::shift_db::ShiftDb::upsert_shift, member, day(date), shift, note, ""));
  }

  // A heading's day, the visits' start times and the total; "!" marks a conflict.
  static Texts lines(Listing listing) {
    Texts texts;
    for (std::size_t place = 0; place < listing.size(); ++place) {
      const Line line = listing.at(place);
      texts.push_back(line.text + line.visit.start_time + (line.conflict ? "!" : ""));
    }
    return texts;
  }
};

TEST_F(Planning, TheRosterNamesActiveMembersByDayAndShift) {
  EXPECT_EQ(roster::generate_dienstplan_text(take(roster::load_roster_week(day("2026-01-04")))),
            "Dienstplan KW 1 (29.12.–4.1)\n\nKeine Schichten eingeteilt.\n");
  take(staff.save_details({.last_name = "Öz"}));
  assign(2, "2025-03-04", "nacht", " krank ");
  assign(2, "2025-03-04", "frueh");
  assign(3, "2025-03-04", "frueh");
  assign(1, "2025-03-09", "spaet");
  take(staff.set_active(1, false));

  const auto week = take(roster::load_roster_week(day("2025-03-05"), day("2025-03-09")));
  EXPECT_EQ(roster::heading(week), "KW 10  (3.3 – 9.3)");
  EXPECT_EQ(roster::cell_text(week, 1, roster::shifts[0]), "S. B\nÖ. ?");
  EXPECT_EQ(roster::cell_text(week, 6, roster::shifts[1]), "[ ]");
  const auto past = take(roster::load_roster_week(day("2025-03-05"), day("2025-03-10")));
  EXPECT_EQ(roster::cell_text(past, 6, roster::shifts[1]), "M. A") << "she was there";
  EXPECT_EQ(roster::generate_dienstplan_text(week),
            "Dienstplan KW 10 (3.3.–9.3)\n\nDienstag:\n  Früh (6-14): Schulz Bernd, Öz \n  Nacht (22-6): Schulz Bernd "
            "(krank)\n\n");
  EXPECT_TRUE(roster::mail_link(week).starts_with(
      "mailto:?subject=Dienstplan%20KW%2010%20%283.3.%E2%80%939.3%29&body=Dienstplan%20KW"));
  take(staff.save_details({.first_name = "Bernd", .last_name = "Schulz"}));
  EXPECT_EQ(roster::names_on(take(roster::load_roster_week(day("2025-03-05"))), 1, roster::shifts[2]),
            "Schulz Bernd (#2) (krank)")
      << "and not the other one";
}

TEST_F(Planning, TheRosterOfALargeTeamIsPrintedWhole) {
  roster::Week week{.monday = day("2025-03-03")};
  for (int id = 1; id <= 120; ++id) {
    week.staff.push_back({.id = id, .first_name = "Eva", .last_name = fmt::format("Müller{}", id)});
    for (int index = 0; index < 7; ++index)
      week.entries.push_back({0, id, base::dates::format(week.day(index)), "spaet"});
  }
  const std::string name = take(roster::export_dienstplan_pdf(week, folder.path()));
  EXPECT_EQ(name, "Dienstplan_KW_10_(3.3.–9.3).pdf");
  const std::string text = support::pdf_text(folder.path() / name);
  EXPECT_NE(text.find("Spät: Müller1 Eva, Müller2 Eva"), std::string::npos);
  EXPECT_NE(text.find("Müller120", text.find("Sonntag:")), std::string::npos);
  const std::string second_sheet = text.substr(text.find('\f') + 1);
  EXPECT_TRUE(
      std::regex_search(second_sheet, std::regex("^\\s*Dienstplan KW 10 \\(3.3.–9.3\\)\\s+\\w+:\\s+Spät:\\s+Müller")))
      << second_sheet.substr(0, 200);
  EXPECT_FALSE(roster::export_dienstplan_pdf(week, folder.path() / "missing"));
}

TEST_F(Planning, AMonthCountsItsDaysInWeeksFromMonday) {
  plan(1, 1, "2027-01-31", "08:00", "09:00", "storniert");
  plan(1, 1, "2027-02-01", "08:00", "09:00");
  database.exec(
      "INSERT INTO visit_confirmations (patient_id, visit_date) VALUES (1, '2027-01-04'), (1, '2027-01-04 08:00')");
  const auto days = take(business::calendar::load_month(date::year(2027) / 1));
  ASSERT_EQ(days.size(), 31u);
  EXPECT_EQ(std::tuple(days[2].week, days[3].week, days[30].week), std::tuple(0, 1, 4));
  EXPECT_EQ(std::tuple(days[3].confirmations, days[3].deployments, days[30].deployments), std::tuple(1, 0, 1));
  EXPECT_EQ(business::calendar::week_number(days[0].date), 53u);
}

TEST_F(Planning, TheListGroupsByDay) {
  plan(2, 2, "2025-03-06", "07:00", "08:00");
  plan(1, 1, "2025-03-04", "08:00", "09:00");
  plan(2, 2, "2025-03-04", "08:30", "10:00");
  plan(1, 2, "2025-03-04", "10:00", "11:00");
  const Listing all = take(Listing::load({}));
  EXPECT_EQ(lines(all),
            (Texts{"2025-03-04", "08:00", "08:30", "10:00", "Tagesgesamt: 3 Einsätze | Wege 30 Min | Pause 15 Min",
                   "2025-03-06", "07:00", "Tagesgesamt: 1 Einsätze | Wege 10 Min | Pause 5 Min",
                   base::dates::format(base::dates::today()), "Tagesgesamt: 0 Einsätze | Wege 0 Min | Pause 0 Min"}))
      << "or another day would stand in today's place";
  EXPECT_EQ(lines(take(Listing::load({2, base::dates::parse_datetime("2025-03-04 12:00:00")}))),
            (Texts{"2025-03-04", "08:30", "Tagesgesamt: 1 Einsätze | Wege 10 Min | Pause 5 Min"}));
  EXPECT_EQ((std::array{all.place_of("2025-03-04"), all.place_of("2025-03-05"), all.place_of("2026-01-01")}),
            (std::array<std::size_t, 3>{0, 5, 8}));

  // Somebody else plans a visit between the counting of a day and its reading.
  plan(1, 1, "2025-03-06", "06:00", "06:30");
  EXPECT_TRUE(lines(all).at(6).starts_with("Dieser Tag wurde inzwischen geändert"));
}

TEST_F(Planning, AMemberWhoHasTwoVisitsAtOnceIsMarked) {
  plan(1, 1, "2025-03-04", "08:00", "12:00");
  plan(2, 1, "2025-03-04", "08:30", "09:00");
  plan(1, 1, "2025-03-04", "09:00", "09:30");  // beside the first, although a colleague's lies between
  plan(1, 1, "2025-03-04", "11:00", "11:30");
  plan(1, 1, "2025-03-04", "12:00", "13:00");
  plan(2, 1, "2025-03-04", "14:00", "15:00", "storniert");
  plan(2, 1, "2025-03-04", "14:30", "15:00");
  plan(2, 1, "2025-03-04", "15:00", "16:00");
  plan(2, 2, "2025-03-04", "15:00", "15:30");
  plan(1, 1, "2025-03-04", "22:00", "06:00");
  plan(1, 1, "2025-03-04", "23:00", "23:30");
  plan(1, 1, "2025-03-04", "abends", "später");
  plan(1, 1, "2025-03-05", "05:30", "06:30");  // the night's visit still lasts
  plan(2, 1, "2025-03-05", "05:30", "06:30");
  Texts marked = lines(take(Listing::load({})));
  marked.resize(17);
  EXPECT_EQ(marked, (Texts{"2025-03-04", "08:00", "08:30", "09:00!", "11:00!", "12:00", "14:00", "14:30", "15:00!",
                           "15:00!", "22:00", "23:00!", "abends",
                           "Tagesgesamt: 12 Einsätze | Wege 120 Min | Pause 60 Min", "2025-03-05", "05:30!", "05:30"}));
}

TEST_F(Planning, LastNightsVisitsStandAboveTodayWhileTheyLast) {
  plan(1, 1, "2025-03-03", "20:00", "22:30");
  plan(1, 1, "2025-03-03", "22:00", "06:00");
  plan(1, 1, "2025-03-04", "08:00", "09:00");
  plan(2, 1, "2025-03-03", "21:00", "21:30", "erledigt");
  const auto shown_at = [](const char* moment) {
    Texts starts;
    for (const std::string& line : lines(take(Listing::load({.now = base::dates::parse_datetime(moment)}))))
      if (line.size() < 10) starts.push_back(line);
    return starts;
  };
  EXPECT_EQ(shown_at("2025-03-04 00:00:05"), (Texts{"20:00", "22:00!", "08:00"})) << "it began during another";
  EXPECT_EQ(shown_at("2025-03-04 06:00:00"), (Texts{"08:00"}));

  const auto all_at = [](const char* moment) {
    const Listing all = take(Listing::load({}, "", *base::dates::parse_datetime(moment)));
    Texts shown = lines(all);
    shown.insert(shown.begin() + static_cast<std::ptrdiff_t>(all.place_of("2025-03-04")), "top");
    std::erase_if(shown, [](const std::string& line) { return line.starts_with("Tagesgesamt"); });
    return shown;
  };
  EXPECT_EQ(all_at("2025-03-04 00:26:00"),
            (Texts{"2025-03-03", "21:00", "top", "2025-03-03", "20:00", "22:00!", "2025-03-04", "08:00"}));
  EXPECT_EQ(all_at("2025-03-04 06:00:00"),
            (Texts{"2025-03-03", "20:00", "21:00", "22:00!", "top", "2025-03-04", "08:00"}));
  database.exec("DELETE FROM deployments WHERE start_time = '21:00'");
  EXPECT_EQ(all_at("2025-03-04 00:26:00"), (Texts{"top", "2025-03-03", "20:00", "22:00!", "2025-03-04", "08:00"}));
}

TEST(VisitsToCome, AreNotTakenForDoneWithoutAQuestion) {
  const auto question = [](const char* day, const char* start) {
    return business::deployment_list::question_before_start({.service_date = day, .start_time = start},
                                                            *base::dates::parse_datetime("2025-03-04 00:26:00"));
  };
  EXPECT_EQ(question("2025-03-04", "18:00"), "Beginnt erst um 18:00 Uhr. Schon gemacht?");
  EXPECT_TRUE(question("2025-03-04", "01:27"));
  EXPECT_FALSE(question("2025-03-04", "01:26") || question("2025-03-03", "18:00") || question("2025-03-04", "abends"));
}

TEST_F(Planning, TheListTellsWhoWillNotCome) {
  const std::string today = base::dates::format(base::dates::today());
  take(staff.save_details({.first_name = "Anna", .last_name = "Meier"}));
  for (const char* status : {"geplant", "erledigt", "storniert"}) plan(2, 1, today, "08:00", "09:00", status);
  plan(3, 1, today, "10:00", "11:00");
  plan(2, 1, "2025-03-04", "08:00", "09:00");
  take(staff.set_active(2, false));
  Texts members;
  for (Listing list = take(Listing::load({})); members.size() < list.size();)
    members.push_back(list.at(members.size()).member);
  std::erase(members, "");
  EXPECT_EQ(members,
            (Texts{"Bernd Schulz", "Bernd Schulz (inaktiv)", "Bernd Schulz", "Bernd Schulz", "Anna Meier (#3)"}));
}

TEST_F(Planning, TheListTellsPatientsOfOneNameApart) {
  take(db::with_store(&db::patient_db::PatientDb::insert, support::patient("Becker", "Maria")));
  for (int patient = 1; patient <= 3; ++patient) plan(1, patient, "2025-03-04", "08:00", "09:00");
  database.exec("INSERT INTO patient_absences (patient_id, from_date, to_date) VALUES (3, '2025-03-04', '2025-03-05')");
  Listing list = take(Listing::load({}));
  EXPECT_EQ((Texts{list.at(1).patient, list.at(2).patient, list.at(3).patient}),
            (Texts{"Maria Becker (#1)", "Otto Krause", "Maria Becker (#3)"}));
  EXPECT_TRUE(take(business::deployment_list::absence_notice(day("2025-03-04"))).find("Becker (#3)") !=
              std::string::npos);
}

TEST_F(Planning, EachRuleRemindsOnceWhileItsTaskIsOpen) {
  database.exec(R"(
    DROP TABLE IF EXISTS prescriptions; DROP TABLE IF EXISTS wound_records;
    DROP TABLE IF EXISTS budgets; DROP TABLE IF EXISTS patient_absences;)");
  EXPECT_EQ(take(generate_reminder_tasks()).made, 0u);
  database.exec(R"(
    CREATE TABLE prescriptions (id INTEGER PRIMARY KEY, patient_id, prescription_type, valid_until, status);
    INSERT INTO prescriptions VALUES (1, 1, 'HKP', '2020-06-14', 'active'), (2, 1, NULL, '2020-06-14', 'active'),
      (3, 2, 'HKP', '2020-06-15', 'active'), (4, 1, 'HKP', '2020-06-14', 'expired'),
      (5, 1, 'HKP', '2020-07-01', 'active'), (6, 9, 'HKP', '2020-06-14', 'active'),
      (7, 1, 'HKP', '2020-06-14', 'used_up'), (8, 1, 'Verband', '2020-06-15', 'used_up');
    CREATE TABLE wound_records (id INTEGER PRIMARY KEY, patient_id, wound_type, wound_location, recorded_at);
    INSERT INTO wound_records VALUES (1, 1, 'Ulcus', 'Ferse', '2020-01-01 08:00:00'),
      (2, 1, 'ULCUS ', 'ferse', '2020-06-01 12:00:00'), (3, 1, 'Ulcus', 'Knie', '2020-06-01 11:59:59');
    CREATE TABLE budgets (patient_id, billing_category, period_start, period_end, limit_amount REAL, used_amount REAL);
    INSERT INTO budgets VALUES (1, 'SGB XI', '2020-01-01', '2020-06-15', 500, 449.9 + 0.03 + 0.07),
      (1, 'SGB V', '2020-01-01', '2020-12-31', 500, 499.9 + 0.03 + 0.07),
      (1, 'SGB V', '2019-01-01', '2020-06-14', 500, 500),
      (2, 'SGB XI', '2020-01-01', '2020-12-31', 500, 449), (2, 'SGB V', '2020-01-01', '2020-12-31', 0, 10);
    CREATE TABLE patient_absences (id INTEGER PRIMARY KEY, patient_id, from_date, to_date);
    INSERT INTO patient_absences VALUES (1, 2, '2020-06-01', '2020-06-18'), (2, 2, '2020-06-20', '2020-06-20'),
      (3, 2, '2020-06-10', '2020-06-14'))");
  const auto now = *base::dates::parse_datetime("2020-06-15 12:00:00");
  EXPECT_EQ(take(generate_reminder_tasks(now)).made, 7u);

  Texts tasks;
  for (const Task& task : take(db::with_store(&db::task_db::TaskDb::get_open)))
    tasks.push_back(fmt::format("{}|{}|{}|{}|{}", task.source_key, task.title, task.description, task.priority,
                                task.due_date ? base::dates::format(*task.due_date) : ""));
  EXPECT_EQ(
      tasks,
      (Texts{"prescription:1|Verordnung läuft ab: HKP|Maria Becker — gültig bis 2020-06-14|hoch|2020-06-14",
             "prescription:3|Verordnung läuft ab: HKP|Otto Krause — gültig bis 2020-06-15|normal|2020-06-15",
             "prescription:8|Verordnung läuft ab: Verband|Maria Becker — gültig bis 2020-06-15|normal|2020-06-15",
             "wound:3|Wundkontrolle fällig: Ulcus an Knie|Maria Becker — letzte Wunddokumentation ist über 14 Tage alt "
             "(2020-06-01)|hoch|2020-06-15",
             "budget:1:SGB XI:2020-01-01|Budget SGB XI: 90 % verbraucht|450.00 € von 500.00 € aufgebraucht "
             "(Zeitraum ab 2020-01-01)|normal|",
             "budget:1:SGB V:2020-01-01|Budget SGB V: 100 % verbraucht|500.00 € von 500.00 € aufgebraucht "
             "(Zeitraum ab 2020-01-01)|hoch|",
             "absence:1|Abwesenheit endet am 2020-06-18|Otto Krause — Einsatzplanung für die Rückkehr prüfen|normal|"
             "2020-06-18"}));

  const auto run_on = [](const char* time) {
    const auto [made, renewed, closed] = take(generate_reminder_tasks(*base::dates::parse_datetime(time)));
    EXPECT_EQ(closed, 0u);
    return fmt::format("{} made, {} renewed", made, renewed);
  };
  EXPECT_EQ(run_on("2020-06-15 12:00:00"), "0 made, 0 renewed");
  take(db::with_store(&db::task_db::TaskDb::complete, 1));
  EXPECT_EQ(run_on("2020-06-15 12:00:00"), "1 made, 0 renewed");

  // What is open already tells how things are now. A wound stays due since the first day.
  database.exec(R"(UPDATE budgets SET used_amount = 600 WHERE billing_category = 'SGB V' AND limit_amount > 0;
    UPDATE prescriptions SET valid_until = '2999-06-20' WHERE id = 8)");
  EXPECT_EQ(run_on("2020-06-16 12:00:00"), "1 made, 3 renewed");
  EXPECT_EQ(value("SELECT group_concat(title || ' ' || ifnull(due_date, description), '|') FROM tasks "
                  "WHERE source_key IN ('prescription:8', 'wound:3', 'budget:1:SGB V:2020-01-01')"),
            "Verordnung läuft ab: Verband 2999-06-20|Wundkontrolle fällig: Ulcus an Knie 2020-06-15|"
            "Budget SGB V: 120 % verbraucht 600.00 € von 500.00 € aufgebraucht (Zeitraum ab 2020-01-01)");
}

TEST_F(Planning, AnAbsenceEndsWithTheOneThatGoesOnFromIt) {
  const auto open_on = [&](const char* time) {
    take(generate_reminder_tasks(*base::dates::parse_datetime(time)));
    return value("SELECT ifnull(group_concat(source_key || ' ' || due_date), '') FROM tasks WHERE status = 'offen'");
  };
  database.exec(R"(INSERT INTO patient_absences (patient_id, from_date, to_date) VALUES (2, '2025-03-01', '2025-03-04'),
    (1, '2025-01-01', '2025-12-31'), (1, '2025-03-02', '2025-03-05'))");
  EXPECT_EQ(open_on("2025-03-02 00:05:00"), "absence:1 2025-03-04,absence:3 2025-03-05") << "one lies within another";
  database.exec(R"(INSERT INTO patient_absences (patient_id, from_date, to_date) VALUES (2, '2025-03-05', '2025-03-08'),
    (2, '2025-03-08', '2025-03-20'), (2, '2025-03-22', '2025-03-25'))");
  EXPECT_EQ(business::deployment_list::absence_notice(day("2025-03-04")),
            "Abwesend: Otto Krause (bis 2025-03-20), Maria Becker (bis 2025-12-31), Maria Becker (bis 2025-03-05) — "
            "Einsätze entsprechend anpassen!");
  EXPECT_EQ(open_on("2025-03-02 00:05:00"), "absence:3 2025-03-05");
  database.exec("DELETE FROM patient_absences WHERE id = 3");
  EXPECT_EQ(open_on("2025-03-17 00:05:00"), "absence:5 2025-03-20");
}

TEST(TaskOrder, IsByDateThenPriority) {
  std::vector<Task> tasks = {{.title = "f", .priority = "hoch"},
                             {.title = "e", .due_date = day("2025-06-10"), .priority = "niedrig"},
                             {.title = "c", .due_date = day("2025-06-10"), .priority = "Hoch"},
                             {.title = "d", .due_date = day("2025-06-10")},
                             {.title = "b", .due_date = day("2025-06-10"), .priority = "hoch"},
                             {.title = "a", .due_date = day("2025-06-01"), .priority = "niedrig"}};
  business::task_rules::sort_by_urgency(tasks, day("2025-06-10"));
  EXPECT_TRUE(std::ranges::is_sorted(tasks, {}, &Task::title));
}

}  // namespace
