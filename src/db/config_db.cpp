#include "db/config_db.h"

#include <algorithm>

#include "db/key_values.h"
#include "db/with_store.h"
#include "models/menu.h"

using models::menu::SidebarEntries;

namespace db::config_db {
namespace {

constexpr char table[] = "app_config";

std::string switch_of(const std::string& menu_key) { return "sidebar_visible_" + menu_key; }

}  // namespace

Result<ConfigDb> ConfigDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    ConfigDb store(take(open_connection(file)));
    key_values::create(*store.connection_, table);
    // Asked first, since even an ignored insert waits for the write lock, and this store is opened all the time.
    std::vector<std::string> missing;
    for (const std::string& key : SidebarEntries::all())
      if (!query(*store.connection_, "SELECT 1 FROM app_config WHERE key = ?1", switch_of(key)).executeStep())
        missing.push_back(switch_of(key));
    if (missing.empty()) return store;
    Transaction all_at_once(*store.connection_);
    for (const std::string& key : missing)
      execute(*store.connection_, "INSERT OR IGNORE INTO app_config (key, value) VALUES (?1, 'true')", key);
    all_at_once.commit();
    return store;
  });
}

Result<std::optional<std::string>> ConfigDb::get(const std::string& key) const {
  return attempt([&] { return key_values::get(*connection_, table, key); });
}

Result<> ConfigDb::set(const std::string& key, const std::string& value) {
  return attempt([&] { key_values::set(*connection_, table, key, value); });
}

Result<bool> ConfigDb::get_bool(const std::string& key) const {
  return get(key).map([](const auto& value) { return !value || *value == "true" || *value == "1"; });
}

Result<> ConfigDb::set_bool(const std::string& key, bool value) { return set(key, value ? "true" : "false"); }

bool ConfigDb::is_sidebar_visible(const std::string& menu_key) const {
  return get_bool(switch_of(menu_key)).value_or(true);
}

Result<> ConfigDb::set_sidebar_visible(const std::string& menu_key, bool visible) {
  return set_bool(switch_of(menu_key), visible);
}

Result<> ConfigDb::show_only(const std::vector<std::string>& menu_keys) {
  return attempt([&] {
    Transaction all_at_once(*connection_);
    for (const std::string& key : SidebarEntries::all()) {
      const bool wanted = std::find(menu_keys.begin(), menu_keys.end(), key) != menu_keys.end();
      key_values::set(*connection_, table, switch_of(key), wanted ? "true" : "false");
    }
    all_at_once.commit();
  });
}

std::string text_of(const std::string& key) {
  return with_store(&ConfigDb::get, key).value_or(std::nullopt).value_or("");
}

}  // namespace db::config_db
