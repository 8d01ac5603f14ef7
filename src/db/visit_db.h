#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/deployment.h"
#include "models/visit.h"

namespace db::visit_db {

using models::deployment::DayCount;
using models::visit::VisitConfirmation;

// The confirmations of visits: one for each deployment at most.
class VisitDb {
 public:
  static Result<VisitDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Stores it, and its deployment is done: both or neither. A second confirmation of a deployment replaces the one that
  // was `read`, but for `created_at`. Refused where somebody else has changed either; `status` is the one that the
  // deployment was seen with.
  Result<> confirm(const VisitConfirmation& visit, const std::optional<VisitConfirmation>& read = {},
                   const std::string& status = models::deployment::planned);

  Result<std::optional<VisitConfirmation>> confirmation_of(std::int64_t deployment_id) const;

  // Those that hold: their deployment, where it still exists, is done on that day and for that patient.
  // Latest first.
  Result<std::vector<VisitConfirmation>> get_visits_for_patient(std::int64_t patient_id) const;
  // Earliest first.
  Result<std::vector<VisitConfirmation>> get_visits_for_date(const std::string& day) const;
  Result<std::vector<DayCount>> count_per_day(base::dates::Date first, base::dates::Date last) const;

 private:
  explicit VisitDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::visit_db
