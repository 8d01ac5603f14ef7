#include "db/geocache_db.h"

namespace db::geocache_db {

Result<GeocacheDb> GeocacheDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    GeocacheDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS geocache (
    address_hash INTEGER PRIMARY KEY,
    lat REAL NOT NULL,
    lon REAL NOT NULL,
    display_name TEXT,
    cached_at TEXT NOT NULL DEFAULT (datetime('now'))
);)");
    return store;
  });
}

Result<std::optional<Position>> GeocacheDb::get(std::int64_t address_hash) const {
  return attempt([&]() -> std::optional<Position> {
    SQLite::Statement row = query(*connection_, "SELECT lat, lon FROM geocache WHERE address_hash = ?1", address_hash);
    if (!row.executeStep()) return std::nullopt;
    return Position{value_at<double>(row, 0), value_at<double>(row, 1)};
  });
}

Result<> GeocacheDb::set(std::int64_t address_hash, Position position, const std::string& display_name) {
  return attempt([&] {
    execute(*connection_,
            "INSERT OR REPLACE INTO geocache (address_hash, lat, lon, display_name) VALUES (?1, ?2, ?3, ?4)",
            address_hash, position.lat, position.lon, display_name);
  });
}

}  // namespace db::geocache_db
