#include "business/planning/task_rules.h"

#include <algorithm>
#include <functional>

#include <fmt/format.h>

#include "db/absence_db.h"
#include "db/name_search.h"
#include "db/rows.h"
#include "models/budget.h"

namespace business::task_rules {
namespace {

using base::dates::Date;
using base::dates::DateTime;
using models::task::high;
using models::task::normal;
using models::task::Task;

struct Row {
  const SQLite::Statement& statement;

  std::int64_t id(int column) const { return db::value_at<std::int64_t>(statement, column); }
  std::string text(int column) const { return db::value_at<std::string>(statement, column); }
  double amount(int column) const { return db::value_at<double>(statement, column); }
};

// One run of the rules. They also find whatever an open reminder is about, since that may have been put off or raised.
class Run {
 public:
  Run(SQLite::Database& connection, DateTime now) : connection_(connection), now_(now) {
    db::name_search::know_letters(connection_);
    connection_.exec("CREATE TEMP VIEW open_reminders AS SELECT source_key FROM main.tasks WHERE status = 'offen'");
  }

  // The keys of open reminders of absences that were deleted, or go on in another one.
  std::vector<std::string> outdated() {
    if (!db::has_table(connection_, "patient_absences")) return {};
    return db::read_rows(
        db::query(connection_, fmt::format(R"(SELECT source_key FROM open_reminders WHERE source_key GLOB 'absence:*'
          AND source_key NOT IN (SELECT 'absence:' || id FROM patient_absences earlier
            WHERE NOT EXISTS (SELECT 1 FROM patient_absences later WHERE {})))",
                                           db::absence_db::goes_on)),
        [](const SQLite::Statement& row) { return db::value_at<std::string>(row, 0); });
  }

  std::vector<Task> suggestions() {
    prescriptions_expiring();
    wounds_stale();
    budgets_exhausted();
    absences_ending();
    return std::move(found_);
  }

 private:
  void prescriptions_expiring() {
    suggest(
        "prescriptions", R"(SELECT p.id, p.patient_id, p.prescription_type, p.valid_until,
        pt.first_name || ' ' || pt.last_name FROM prescriptions p JOIN patients pt ON pt.id = p.patient_id
        WHERE (p.status = 'active' OR p.status = 'used_up' AND p.valid_until >= ?1)
          AND (p.valid_until <= date(?1, '+14 day') OR 'prescription:' || p.id IN open_reminders))",
        [&](Row row) -> Task {
          const auto last_day = base::dates::parse_date(row.text(3));
          return {.patient_id = row.id(1),
                  .title = "Verordnung läuft ab: " + row.text(2),
                  .description = fmt::format("{} — gültig bis {}", row.text(4), row.text(3)),
                  .due_date = last_day,
                  .priority = last_day && *last_day < today() ? high : normal,
                  .source_key = fmt::format("prescription:{}", row.id(0))};
        },
        today());
  }

  void wounds_stale() {
    suggest(
        "wound_records", R"(SELECT w.id, w.patient_id, w.wound_type, w.wound_location, w.recorded_at,
        pt.first_name || ' ' || pt.last_name
        FROM (SELECT id, patient_id, wound_type, wound_location, recorded_at,
              max(recorded_at) OVER (PARTITION BY patient_id, letters(wound_type), letters(wound_location)) AS newest
              FROM wound_records) w
        JOIN patients pt ON pt.id = w.patient_id WHERE w.recorded_at = w.newest AND w.newest < ?1)",
        [&](Row row) -> Task {
          const std::string documented = row.text(4);
          return {.patient_id = row.id(1),
                  .title = fmt::format("Wundkontrolle fällig: {} an {}", row.text(2), row.text(3)),
                  .description = fmt::format("{} — letzte Wunddokumentation ist über 14 Tage alt ({})", row.text(5),
                                             documented.substr(0, documented.find(' '))),
                  .due_date = today(),
                  .priority = high,
                  .source_key = fmt::format("wound:{}", row.id(0))};
        },
        DateTime(now_ - date::days(14)));
  }

  void budgets_exhausted() {
    using namespace models::budget;
    suggest(
        "budgets", R"(SELECT patient_id, billing_category, period_start, limit_amount, used_amount FROM budgets
        WHERE limit_amount > 0 AND period_end >= ?2 AND (used_amount / limit_amount + ?1 >= 0.9
          OR 'budget:' || patient_id || ':' || billing_category || ':' || period_start IN open_reminders))",
        [&](Row row) -> Task {
          const double limit = row.amount(3), used = row.amount(4);
          return {.patient_id = row.id(0),
                  .title = fmt::format("Budget {}: {:.0f} % verbraucht", row.text(1), used / limit * 100),
                  .description =
                      fmt::format("{:.2f} € von {:.2f} € aufgebraucht (Zeitraum ab {})", used, limit, row.text(2)),
                  .priority = status_at(used / limit) == BudgetStatus::Exhausted ? high : normal,
                  .source_key = fmt::format("budget:{}:{}:{}", row.id(0), row.text(1), row.text(2))};
        },
        share_tolerance, today());
  }

  void absences_ending() {
    suggest(
        "patient_absences",
        fmt::format(R"(SELECT earlier.id, earlier.patient_id, earlier.to_date, pt.first_name || ' ' || pt.last_name
        FROM patient_absences earlier JOIN patients pt ON pt.id = earlier.patient_id
        WHERE earlier.to_date >= ?1
          AND (earlier.to_date <= date(?1, '+3 day') OR 'absence:' || earlier.id IN open_reminders)
          AND NOT EXISTS (SELECT 1 FROM patient_absences later WHERE {}))",
                    db::absence_db::goes_on),
        [&](Row row) -> Task {
          return {.patient_id = row.id(1),
                  .title = "Abwesenheit endet am " + row.text(2),
                  .description = row.text(3) + " — Einsatzplanung für die Rückkehr prüfen",
                  .due_date = base::dates::parse_date(row.text(2)),
                  .source_key = fmt::format("absence:{}", row.id(0))};
        },
        today());
  }

  template <class... Values>
  void suggest(const char* table, const std::string& sql, const std::function<Task(Row)>& task_of,
               const Values&... values) {
    if (!db::has_table(connection_, table)) return;
    SQLite::Statement rows = db::query(connection_, sql, values...);
    while (rows.executeStep()) {
      // One damaged record must not silence the reminders of all others.
      auto task = db::attempt([&] { return task_of({rows}); });
      if (!task) continue;
      task->source = "erinnerung";
      task->created_at = task->updated_at = now_;
      found_.push_back(std::move(*task));
    }
  }

  Date today() const { return base::dates::day_of(now_); }

  SQLite::Database& connection_;
  DateTime now_;
  std::vector<Task> found_;
};

}  // namespace

base::Result<db::task_db::Reminders> generate_reminder_tasks(DateTime now) {
  return db::attempt([&] {
    auto tasks = base::take(db::task_db::TaskDb::open());
    const auto connection = base::take(db::open_connection(data_dir::db_path()));
    Run run(*connection, now);
    return base::take(tasks.remind(run.suggestions(), run.outdated()));
  });
}

void sort_by_urgency(std::vector<Task>& tasks, Date today) {
  const Date far_off = date::sys_days(today) + date::days(10000);
  std::ranges::stable_sort(tasks, {}, [&](const Task& task) {
    const int rank = task.priority == high ? 0 : task.priority == models::task::low ? 2 : 1;
    return std::pair(date::sys_days(task.due_date.value_or(far_off)), rank);
  });
}

}  // namespace business::task_rules
