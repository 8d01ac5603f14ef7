#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/dates.h"
#include "base/result.h"

// The whole service at a glance.
namespace db::key_figures {

struct Activity {
  std::string action;
  std::string entity_type;
  std::int64_t entity_id = 0;
  std::string created_at;
};

struct KeyFigures {
  std::int64_t patients = 0, staff = 0, active_staff = 0, deployments = 0, deployments_today = 0;
  std::int64_t budgets = 0, open_alerts = 0, medications = 0, wound_records = 0;
  std::int64_t open_invoices = 0;  // neither paid nor cancelled
  double open_amount = 0, paid_amount = 0;
  std::map<std::string, std::int64_t> invoices_by_status;
  std::vector<Activity> recent;  // the last ten of the audit log, newest first
};

// A figure that cannot be read is 0 and does not hide the others. It counts whole tables: ask on a worker.
base::Result<KeyFigures> read(base::dates::Date today = base::dates::today());

}  // namespace db::key_figures
