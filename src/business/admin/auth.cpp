#include "business/admin/auth.h"

#include <algorithm>
#include <array>

#include <openssl/crypto.h>

#include "base/crypto.h"
#include "models/sync_token.h"

namespace business::auth {
namespace {

constexpr std::array<std::string_view, 4> open_to_guests = {"pinnwand", "calendar", "dienstplan", "beratungsbesuch"};
constexpr std::array<std::string_view, 10> for_management = {
    "ti",          "backup",      "settings",    "archiving",      "user_admin",
    "data_export", "data_import", "sync_config", "sidebar_config", "quality_management"};

template <class Keys>
bool contains(const Keys& keys, std::string_view key) {
  return std::find(keys.begin(), keys.end(), key) != keys.end();
}

}  // namespace

std::string generate_salt() { return base::crypto::random_hex(32); }

std::string hash_password(std::string_view password, std::string_view salt) {
  return base::crypto::sha256_hex(std::string(salt).append(password));
}

bool verify_password(std::string_view password, std::string_view stored_hash, std::string_view salt) {
  const std::string hash = hash_password(password, salt);
  return hash.size() == stored_hash.size() && CRYPTO_memcmp(hash.data(), stored_hash.data(), hash.size()) == 0;
}

bool user_has_role_name(const models::user::User& user, std::string_view role_name) {
  return std::any_of(user.roles.begin(), user.roles.end(), [&](const auto& role) { return role.name == role_name; });
}

bool is_admin(const models::user::User& user) { return user_has_role_name(user, "admin"); }

bool is_for_management(std::string_view menu_key) { return contains(for_management, menu_key); }

bool user_can_access_sidebar(const models::user::User& user, std::string_view menu_key) {
  if (is_admin(user)) return true;
  if (user_has_role_name(user, "gast")) return contains(open_to_guests, menu_key);
  return !is_for_management(menu_key) || user_has_role_name(user, "leitung");
}

std::string generate_user_sync_token() { return models::sync_token::for_user(); }

}  // namespace business::auth
