#pragma once

#include <map>
#include <optional>
#include <string>

#include "data_dir.h"
#include "db/database.h"

namespace db::settings_db {

// The installation's settings: the theme, the company's master data, the billing sender.
class SettingsDb {
 public:
  static Result<SettingsDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<std::optional<std::string>> get(const std::string& key) const;
  Result<> set(const std::string& key, const std::string& value);
  // All of them, or none: also where one of them is no longer what `read` says.
  Result<> set_all(const std::map<std::string, std::string>& values, const std::map<std::string, std::string>& read);

 private:
  explicit SettingsDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::settings_db
