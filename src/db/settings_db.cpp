#include "db/settings_db.h"

#include "db/key_values.h"

namespace db::settings_db {

Result<SettingsDb> SettingsDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    SettingsDb store(take(open_connection(file)));
    key_values::create(*store.connection_, "app_settings");
    return store;
  });
}

Result<std::optional<std::string>> SettingsDb::get(const std::string& key) const {
  return attempt([&] { return key_values::get(*connection_, "app_settings", key); });
}

Result<> SettingsDb::set(const std::string& key, const std::string& value) {
  return attempt([&] { key_values::set(*connection_, "app_settings", key, value); });
}

Result<> SettingsDb::set_all(const std::map<std::string, std::string>& values,
                             const std::map<std::string, std::string>& read) {
  return attempt([&] {
    Transaction all_at_once(*connection_);
    for (const auto& [key, value] : values) {
      key_values::expect_as_read(take(get(key)).value_or(""), value, read.at(key));
      take(set(key, value));
    }
    all_at_once.commit();
  });
}

}  // namespace db::settings_db
