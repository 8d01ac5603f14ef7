#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "data_dir.h"
#include "db/database.h"

namespace db::geocache_db {

// In degrees.
struct Position {
  double lat = 0;
  double lon = 0;

  auto operator<=>(const Position&) const = default;
};

// Every address that the geocoder ever found, by its hash. Nothing expires.
class GeocacheDb {
 public:
  static Result<GeocacheDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<std::optional<Position>> get(std::int64_t address_hash) const;
  Result<> set(std::int64_t address_hash, Position position, const std::string& display_name);

 private:
  explicit GeocacheDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::geocache_db
