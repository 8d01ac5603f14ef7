#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/user.h"

namespace db::user_db {

using models::user::Role;
using models::user::User;

// The local accounts and their roles.
class UserDb {
 public:
  static Result<UserDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<> seed_default_roles();
  // Recreates "admin", "user" and "gast" wherever one of them is missing. They have no password, so nothing comes back
  // once anybody has one: a deleted account would let in whoever clicks on it.
  Result<> seed_default_users();

  // Lists and documents name people by their display name alone, so a new one must not be another account's.
  Result<std::int64_t> create_user(const std::string& username, const std::string& display_name,
                                   const std::optional<std::string>& password_hash,
                                   const std::optional<std::string>& password_salt,
                                   const std::vector<std::int64_t>& role_ids, bool sync_enabled,
                                   const std::optional<std::string>& sync_token);
  // Changes the account that was `read`, unless somebody else has. Refuses to leave the installation without an active
  // administrator.
  Result<> update_user(const User& read, const std::string& username, const std::string& display_name, bool is_active,
                       const std::vector<std::int64_t>& role_ids, bool sync_enabled,
                       const std::optional<std::string>& new_hash = {},
                       const std::optional<std::string>& new_salt = {});
  Result<> delete_user(std::int64_t id);

  Result<> set_password(std::int64_t id, const std::string& hash, const std::string& salt);
  Result<> clear_password(std::int64_t id);
  Result<> set_sync_token(std::int64_t id, const std::string& token);
  Result<> clear_sync_token(std::int64_t id);

  Result<std::vector<User>> get_all_users() const;
  Result<std::optional<User>> get_user_by_id(std::int64_t id) const;
  Result<std::vector<Role>> get_all_roles() const;
  Result<std::optional<Role>> get_role_by_name(const std::string& name) const;

 private:
  explicit UserDb(Connection connection) : connection_(std::move(connection)) {}

  std::vector<User> read_users(SQLite::Statement rows) const;

  Connection connection_;
};

}  // namespace db::user_db
