#include "business/admin/auth.h"

#include <gtest/gtest.h>

#include "models/menu.h"

using namespace business::auth;
using models::user::User;

namespace {

User with_roles(const std::vector<std::string>& names) {
  User user;
  for (const std::string& name : names) user.roles.push_back({.id = 0, .name = name, .display_name = "admin"});
  return user;
}

}  // namespace

TEST(Auth, HashesSaltTextAndPassword) {
  // printf '%s' 'abcGeheim ' | sha256sum
  EXPECT_EQ(hash_password("Geheim ", "abc"), "3f1d425a39823b68b26154496ecc780e840c2694d94ff1bc23b1cc3f13a1a294");
  const std::string salt = generate_salt();
  EXPECT_EQ(salt.size(), 64u);
  EXPECT_NE(salt, generate_salt());
  const std::string hash = hash_password("Größe", salt);
  EXPECT_TRUE(verify_password("Größe", hash, salt));
  EXPECT_FALSE(verify_password("größe", hash, salt));
  EXPECT_FALSE(verify_password("Größe", hash.substr(0, 63), salt));
  EXPECT_FALSE(verify_password("Größe", "", salt));
}

TEST(Auth, RolesDecideWhichPagesOpen) {
  struct Case {
    std::vector<std::string> roles;
    int menu_keys;  // of 40
    bool settings, patients, calendar;
  };
  const Case cases[] = {
      {{"admin", "gast"}, 40, true, true, true},    {{"gast", "leitung"}, 4, false, false, true},
      {{"leitung"}, 40, true, true, true},          {{"pflegekraft", "buchhaltung"}, 31, false, true, true},
      {{"Admin", "admin "}, 31, false, true, true}, {{}, 31, false, true, true}};
  for (const Case& expected : cases) {
    const User user = with_roles(expected.roles);
    int allowed = 0;
    for (const std::string& key : models::menu::SidebarEntries::all()) allowed += user_can_access_sidebar(user, key);
    const std::string who = expected.roles.empty() ? "nobody" : expected.roles.front();
    EXPECT_EQ(allowed, expected.menu_keys) << who;
    EXPECT_EQ(user_can_access_sidebar(user, "settings"), expected.settings) << who;
    EXPECT_EQ(user_can_access_sidebar(user, "patients"), expected.patients) << who;
    EXPECT_EQ(user_can_access_sidebar(user, "calendar"), expected.calendar) << who;
  }
  EXPECT_FALSE(user_can_access_sidebar(with_roles({}), "sidebar_config"));
}
