#pragma once

#include <cstdint>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/administration.h"

namespace db::administration_db {

using models::administration::MedicationAdministration;

// Which medicine was given when, and by whom. Records are added, never changed.
class AdministrationDb {
 public:
  static Result<AdministrationDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The new id.
  Result<std::int64_t> insert(const MedicationAdministration& administration);

  Result<std::vector<MedicationAdministration>> get_for_patient_on_date(std::int64_t patient_id,
                                                                        base::dates::Date day) const;

 private:
  explicit AdministrationDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::administration_db
