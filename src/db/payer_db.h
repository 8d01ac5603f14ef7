#pragma once

#include <cstdint>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/payer.h"

namespace db::payer_db {

using models::payer::Payer;

// The payers. Every write leaves an entry in the audit log.
class PayerDb {
 public:
  static Result<PayerDb> open(const std::filesystem::path& file = data_dir::db_path());

  // By name, byte for byte.
  Result<std::vector<Payer>> get_all() const;

  Result<std::optional<Payer>> get_by_id(std::int64_t id) const;

  // The id of the new row.
  Result<std::int64_t> insert(const Payer& payer);
  // The number of rows written or deleted: 0 for a payer who is gone. An update never touches `created_at`, and a
  // deleted payer's keys go with it.
  Result<int> update(const Payer& payer);
  // Inserts when the id is 0. Else it replaces the one that was `read`, unless somebody else has changed it.
  Result<> save(const Payer& payer, const Payer& read = {});
  Result<int> remove(std::int64_t id);

 private:
  explicit PayerDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::payer_db
