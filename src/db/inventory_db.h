#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/inventory.h"

namespace db::inventory_db {

using models::inventory::InventoryItem;

// The service's equipment. An item that is already gone is no error.
class InventoryDb {
 public:
  static Result<InventoryDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The id of the new item.
  Result<std::int64_t> insert(const InventoryItem& item);
  Result<> set_status(std::int64_t id, const std::string& status);
  Result<> remove(std::int64_t id);

  // What is missing first, then by category and name.
  Result<std::vector<InventoryItem>> get_all() const;

 private:
  explicit InventoryDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::inventory_db
