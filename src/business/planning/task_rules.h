#pragma once

#include <vector>

#include "base/dates.h"
#include "base/result.h"
#include "db/task_db.h"
#include "models/task.h"

// Which tasks arise by themselves, and which come first.
namespace business::task_rules {

// Makes a task of each prescription that runs out within 14 days, each wound not documented for 14 days, each budget
// used to 90 % and each absence that ends within 3 days, and keeps the open ones up to date. A reminder that was done
// or deleted comes back as long as its reason lasts.
base::Result<db::task_db::Reminders> generate_reminder_tasks(base::dates::DateTime now = base::dates::now());

// By due date, so that the overdue ones lead, then by priority. No date counts as one in 10,000 days.
void sort_by_urgency(std::vector<models::task::Task>& tasks, base::dates::Date today);

}  // namespace business::task_rules
