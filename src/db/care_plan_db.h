#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/care_plan.h"

namespace db::care_plan_db {

using models::care_plan::CarePlan;
using models::care_plan::CarePlanEntry;
using models::care_plan::CarePlanEntryStatus;
using models::care_plan::CarePlanReview;

// The care plans: for each patient one header, the goals and the reviews.
class CarePlanDb {
 public:
  static Result<CarePlanDb> open(const std::filesystem::path& file = data_dir::db_path());

  // A patient without a stored plan has the default one. It began with the oldest goal, where there is any.
  Result<CarePlan> get_plan(std::int64_t patient_id) const;
  Result<> save_plan(const CarePlan& plan);
  // Changes these two in the plan that was `read`, unless somebody else has changed it.
  Result<> describe_plan(CarePlan read, const std::string& situation, bool patient_involved);

  Result<std::optional<CarePlanEntry>> get_entry(std::int64_t id) const;
  // By the code of the area, then oldest first.
  Result<std::vector<CarePlanEntry>> get_entries(std::int64_t patient_id) const;
  // With a patient's first goal, the plan itself is stored, too.
  Result<std::int64_t> insert_entry(const CarePlanEntry& entry);
  // Replaces the one that was `read`, unless somebody else has changed it.
  Result<> update_entry(const CarePlanEntry& entry, const CarePlanEntry& read);
  // The same for the status alone.
  Result<> set_entry_status(const CarePlanEntry& read, CarePlanEntryStatus status);
  Result<> delete_entry(std::int64_t id);

  // Newest first.
  Result<std::vector<CarePlanReview>> get_reviews(std::int64_t patient_id) const;
  // Its day, which cannot be yet to come, becomes the last review of the plan unless a later one is. The new review's
  // id.
  Result<std::int64_t> add_review(const CarePlanReview& review);

 private:
  explicit CarePlanDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::care_plan_db
