#pragma once

#include <optional>
#include <string>

#include "db/database.h"

// A table of texts by key, as the configuration and the settings are. Used inside `attempt`.
namespace db::key_values {

void create(SQLite::Database& connection, const std::string& table);
std::optional<std::string> get(SQLite::Database& connection, const std::string& table, const std::string& key);
void set(SQLite::Database& connection, const std::string& table, const std::string& key, const std::string& value);

// Before a new value is stored: ends the attempt where somebody else has stored another one since a page `read` it.
void expect_as_read(const std::string& stored, const std::string& value, const std::string& read);

}  // namespace db::key_values
