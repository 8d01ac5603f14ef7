#pragma once

#include <cstdint>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/wound.h"

namespace db::wound_db {

using models::wound::WoundRecord;

// The wound documentation; every list has the newest entry first. Times, area and volume are stored as they are given.
class WoundDb {
 public:
  static Result<WoundDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Inserts when the id is 0. Else it replaces the one that was `read`, unless somebody else has changed it, and leaves
  // `created_at` alone.
  Result<> save(const WoundRecord& record, const WoundRecord& read = {});
  Result<> remove(std::int64_t id);

  Result<std::optional<WoundRecord>> get_by_id(std::int64_t id) const;
  Result<std::vector<WoundRecord>> get_by_patient(std::int64_t patient_id) const;
  Result<std::vector<WoundRecord>> get_all() const;

 private:
  explicit WoundDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::wound_db
