#include "db/key_values.h"

namespace db::key_values {

void create(SQLite::Database& connection, const std::string& table) {
  connection.exec("CREATE TABLE IF NOT EXISTS " + table + R"( (
                key   TEXT PRIMARY KEY NOT NULL,
                value TEXT NOT NULL DEFAULT ''
            );)");
}

std::optional<std::string> get(SQLite::Database& connection, const std::string& table, const std::string& key) {
  SQLite::Statement row = query(connection, "SELECT value FROM " + table + " WHERE key = ?1", key);
  if (!row.executeStep()) return std::nullopt;
  return value_at<std::string>(row, 0);
}

void set(SQLite::Database& connection, const std::string& table, const std::string& key, const std::string& value) {
  execute(connection, "INSERT OR REPLACE INTO " + table + " (key, value) VALUES (?1, ?2)", key, value);
}

void expect_as_read(const std::string& stored, const std::string& value, const std::string& read) {
  if (stored != value && stored != read)
    throw base::Failure(
        {"Eine dieser Einstellungen wurde inzwischen auch anderswo geändert. „Zurücksetzen“ zeigt, was jetzt "
         "gespeichert ist. Geben Sie Ihre Änderungen danach neu ein."});
}

}  // namespace db::key_values
