#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/sis.h"

namespace db::sis_db {

using models::sis::SISDimension;
using models::sis::SISRecord;

// The SIS assessments; every list has the newest first.
class SISDb {
 public:
  static Result<SISDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Inserts when the id is 0. Else it replaces the one that was `read`, unless somebody else has changed it, and leaves
  // `created_at` alone.
  Result<> save(const SISRecord& record, const SISRecord& read = {});
  Result<> remove(std::int64_t id);

  Result<std::optional<SISRecord>> get_by_id(std::int64_t id) const;
  Result<std::vector<SISRecord>> get_by_patient(std::int64_t patient_id) const;
  Result<std::vector<SISRecord>> get_latest_references_for_patient(std::int64_t patient_id, std::int64_t limit) const;
  Result<std::vector<SISRecord>> get_all() const;

 private:
  explicit SISDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

// A topic as its column holds it. What cannot be read there is an independent topic without description.
std::string dim_to_json(const SISDimension& topic);
SISDimension json_to_dim(const std::string& stored);

}  // namespace db::sis_db
