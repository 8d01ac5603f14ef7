#include "db/task_db.h"

#include <algorithm>
#include <tuple>
#include <unordered_map>

namespace db::task_db {
namespace {

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS tasks (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER,
    title TEXT NOT NULL,
    description TEXT DEFAULT '',
    due_date TEXT,
    priority TEXT NOT NULL DEFAULT 'normal',
    status TEXT NOT NULL DEFAULT 'offen',
    source TEXT NOT NULL DEFAULT 'manuell',
    source_key TEXT DEFAULT '',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
);)";

Task row_to_task(const SQLite::Statement& row, base::dates::DateTime now) {
  const auto text = [&](int column, const char* otherwise = "") {
    return row.getColumn(column).isText() ? value_at<std::string>(row, column) : otherwise;
  };
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::optional<std::int64_t>>(row, 1),
          .title = value_at<std::string>(row, 2),
          .description = text(3),
          .due_date = base::dates::parse_date(text(4)),
          .priority = text(5, models::task::normal),
          .source = text(6, "manuell"),
          .source_key = text(7),
          .created_at = base::dates::parse_datetime(text(8)).value_or(now),
          .updated_at = base::dates::parse_datetime(text(9)).value_or(now)};
}

std::unordered_map<std::string, Task> open_by_key(const TaskDb& store) {
  std::unordered_map<std::string, Task> open;
  for (Task& task : take(store.get_open())) open.try_emplace(task.source_key, std::move(task));
  return open;
}

// Whatever the due date: a wound falls due on the day of the first reminder, and is overdue from then on.
bool say_the_same(const Task& one, const Task& other) {
  return std::tie(one.title, one.description, one.priority) == std::tie(other.title, other.description, other.priority);
}

}  // namespace

Result<TaskDb> TaskDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    TaskDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    return store;
  });
}

Result<std::int64_t> TaskDb::insert(const Task& task) {
  return attempt([&] {
    static const std::string sql = insert_into("tasks", columns_of<Task>({"id"}));
    execute_with(*connection_, sql, task);
    return connection_->getLastInsertRowid();
  });
}

Result<Reminders> TaskDb::remind(const std::vector<Task>& reminders, const std::vector<std::string>& outdated) {
  return attempt([&] {
    Reminders changes;
    auto open = open_by_key(*this);
    const auto stands = [&](const Task& task) {
      const auto found = open.find(task.source_key);
      return found != open.end() && say_the_same(found->second, task);
    };
    // Most of the time nothing is new, and then nobody has to wait for the write lock.
    if (outdated.empty() && std::ranges::all_of(reminders, stands)) return changes;
    Transaction together(*connection_);
    open = open_by_key(*this);
    for (Task task : reminders) {
      if (stands(task)) continue;
      if (const auto found = open.find(task.source_key); found != open.end()) {
        task.id = found->second.id;
        execute_with(*connection_,
                     update_by_id("tasks", {"title", "description", "due_date", "priority", "updated_at"}), task);
        ++changes.renewed;
      } else {
        take(insert(task));
        open.emplace(task.source_key, task);
        ++changes.made;
      }
    }
    for (const std::string& key : outdated)
      changes.closed += static_cast<std::size_t>(
          execute(*connection_,
                  "UPDATE tasks SET status = 'erledigt', updated_at = ?2 WHERE status = 'offen' AND source_key = ?1",
                  key, base::dates::now()));
    together.commit();
    return changes;
  });
}

Result<int> TaskDb::complete(std::int64_t id) {
  return attempt([&] {
    return execute(*connection_, "UPDATE tasks SET status = 'erledigt', updated_at = ?2 WHERE id = ?1", id,
                   base::dates::now());
  });
}

Result<int> TaskDb::remove(std::int64_t id) {
  return attempt([&] { return execute(*connection_, "DELETE FROM tasks WHERE id = ?1", id); });
}

Result<std::vector<Task>> TaskDb::get_open() const {
  return attempt([&] {
    SQLite::Statement rows = query(*connection_,
                                   "SELECT id, patient_id, title, description, due_date, priority, source, source_key, "
                                   "created_at, updated_at FROM tasks WHERE status = 'offen' ORDER BY id");
    const auto now = base::dates::now();
    std::vector<Task> tasks;
    while (rows.executeStep()) tasks.push_back(row_to_task(rows, now));
    return tasks;
  });
}

Result<std::map<std::int64_t, std::string>> TaskDb::patient_names() const {
  return attempt([&] {
    SQLite::Statement rows = query(*connection_,
                                   "SELECT id, last_name || ', ' || first_name FROM patients "
                                   "WHERE id IN (SELECT patient_id FROM tasks WHERE status = 'offen')");
    std::map<std::int64_t, std::string> names;
    while (rows.executeStep())
      if (auto name = readable_value_at<std::string>(rows, 1))
        names[value_at<std::int64_t>(rows, 0)] = std::move(*name);
    return names;
  });
}

}  // namespace db::task_db
