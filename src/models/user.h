#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/record.h"

namespace models::user {

struct Role {
  std::int64_t id = 0;
  std::string name;  // what the access rule compares
  std::string display_name;
  std::string description;
  bool is_system_role = false;

  bool operator==(const Role&) const = default;

  static constexpr const char* record_name = "Role";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Role::id), field("name", &Role::name), field("display_name", &Role::display_name),
                      field("description", &Role::description), field("is_system_role", &Role::is_system_role)};
  }
};

// A local account. Hash and salt are both there or, for an account without password, both absent.
struct User {
  std::int64_t id = 0;
  std::string username;
  std::string display_name;
  std::optional<std::string> password_hash;
  std::optional<std::string> password_salt;
  bool is_active = false;
  std::string created_at;  // UTC, as SQLite fills it in
  std::string updated_at;
  bool sync_enabled = false;
  std::optional<std::string> sync_token;
  std::vector<Role> roles;  // by id

  bool operator==(const User&) const = default;
};

}  // namespace models::user
