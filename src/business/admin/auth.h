#pragma once

#include <string>
#include <string_view>

#include "models/user.h"

// Who may log in and who sees which page.
namespace business::auth {

std::string generate_salt();
std::string hash_password(std::string_view password, std::string_view salt);
bool verify_password(std::string_view password, std::string_view stored_hash, std::string_view salt);

bool user_has_role_name(const models::user::User& user, std::string_view role_name);
bool is_admin(const models::user::User& user);
bool is_for_management(std::string_view menu_key);
bool user_can_access_sidebar(const models::user::User& user, std::string_view menu_key);

std::string generate_user_sync_token();

}  // namespace business::auth
