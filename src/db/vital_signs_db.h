#pragma once

#include <cstdint>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/vital_signs.h"

namespace db::vital_signs_db {

using models::vital_signs::VitalSignReading;

// The vital signs. A reading is never changed, and goes only with its patient.
class VitalSignsDb {
 public:
  static Result<VitalSignsDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The id of the new reading.
  Result<std::int64_t> insert(const VitalSignReading& reading);
  // The latest first; a negative limit means all.
  Result<std::vector<VitalSignReading>> get_by_patient(std::int64_t patient_id, std::int64_t limit = -1) const;

 private:
  explicit VitalSignsDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::vital_signs_db
