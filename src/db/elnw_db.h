#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/elnw.h"

namespace db::elnw_db {

using models::elnw::Elnw;

// The proofs of service that were sent. None is ever deleted.
class ElnwDb {
 public:
  static Result<ElnwDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Replaces a proof with the same id.
  Result<> save(const Elnw& proof);
  Result<std::optional<Elnw>> get(const std::string& id) const;
  // The latest period first.
  Result<std::vector<Elnw>> list_by_patient(std::int64_t patient_id) const;

 private:
  explicit ElnwDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::elnw_db
