#pragma once

#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/pinnwand.h"

namespace db::pinnwand_db {

using models::pinnwand::PinnwandEntry;

// The entries of the notice board.
class PinnwandDb {
 public:
  static Result<PinnwandDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Replaces the entry of the same id.
  Result<> save_listing(const PinnwandEntry& entry);
  // The same for what the server sent, all or none. Whatever ids it uses, it replaces nothing that was written here.
  Result<> save_fetched(const std::vector<PinnwandEntry>& entries);
  // False when the entry is gone.
  Result<bool> set_server_id(const std::string& id, const std::string& server_id);

  // Newest first. A row that cannot be read is left out.
  Result<std::vector<PinnwandEntry>> load_listings() const;
  // Those of them that the server has not accepted yet.
  Result<std::vector<PinnwandEntry>> load_unsent() const;

 private:
  explicit PinnwandDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::pinnwand_db
