#pragma once

#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"

namespace db::config_db {

// The installation's configuration, among it the switch of every menu entry.
class ConfigDb {
 public:
  // Gives every menu entry that has no switch yet one that is on.
  static Result<ConfigDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<std::optional<std::string>> get(const std::string& key) const;
  Result<> set(const std::string& key, const std::string& value);

  // For values that belong together. Used inside `attempt`.
  Transaction transaction() { return Transaction(*connection_); }

  // A key that was never written reads as true.
  Result<bool> get_bool(const std::string& key) const;
  Result<> set_bool(const std::string& key, bool value);

  // Never fails: a damaged configuration must not hide a page.
  bool is_sidebar_visible(const std::string& menu_key) const;
  Result<> set_sidebar_visible(const std::string& menu_key, bool visible);
  // Switches these menu entries on and all others off.
  Result<> show_only(const std::vector<std::string>& menu_keys);

 private:
  explicit ConfigDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

// One value of the configuration; empty where it is missing or cannot be read.
std::string text_of(const std::string& key);

}  // namespace db::config_db
