#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/task.h"

namespace db::task_db {

using models::task::Task;

// What a run of the reminder rules changed.
struct Reminders {
  std::size_t made = 0;
  std::size_t renewed = 0;
  std::size_t closed = 0;
};

// The to-do list. A task that is done stays in the table, but nothing reads it again.
class TaskDb {
 public:
  static Result<TaskDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<std::int64_t> insert(const Task& task);  // the new id
  // Stores the reminders whose `source_key` no open task has, and brings the open ones up to date. Those with an
  // outdated key are done.
  Result<Reminders> remind(const std::vector<Task>& reminders, const std::vector<std::string>& outdated = {});
  // The number of changed rows.
  Result<int> complete(std::int64_t id);
  Result<int> remove(std::int64_t id);

  // Oldest first. A damaged date or time does not hide its task.
  Result<std::vector<Task>> get_open() const;
  // "Becker, Maria" for each patient whom an open task is about.
  Result<std::map<std::int64_t, std::string>> patient_names() const;

 private:
  explicit TaskDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::task_db
