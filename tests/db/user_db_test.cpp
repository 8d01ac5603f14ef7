#include "db/user_db.h"

#include <gtest/gtest.h>

#include "support/data_folder.h"

using db::user_db::User;
using db::user_db::UserDb;

namespace {

UserDb seeded() {
  UserDb users = *UserDb::open();
  EXPECT_TRUE(users.seed_default_roles());
  EXPECT_TRUE(users.seed_default_users());
  return users;
}

std::string role_names(const User& user) {
  std::string names;
  for (const auto& role : user.roles) names += role.name + " ";
  return names;
}

}  // namespace

TEST(UserDb, SeedsAccountsAndBringsBackMissingOnes) {
  const support::DataFolder folder;
  UserDb users = seeded();
  const std::vector<User> first = *users.get_all_users();
  ASSERT_EQ(first.size(), 3u);
  EXPECT_EQ(first[0].username + " " + role_names(first[0]), "admin admin ");
  EXPECT_EQ(first[1].username + " " + role_names(first[1]), "gast gast ");
  EXPECT_EQ(first[2].username + " " + role_names(first[2]), "user pflegekraft ");
  EXPECT_TRUE(first[0].is_active && first[0].sync_enabled && !first[0].password_hash);
  EXPECT_EQ(first[0].sync_token->size(), 36u);
  EXPECT_NE(first[0].sync_token, first[1].sync_token);

  EXPECT_FALSE(users.delete_user(first[0].id)) << "the last administrator";
  ASSERT_TRUE(users.delete_user(first[2].id));
  const std::vector<User> second = *seeded().get_all_users();
  ASSERT_EQ(second.size(), 3u);
  EXPECT_EQ(second[0].sync_token, first[0].sync_token);
  EXPECT_GT(second[2].id, first[2].id);
  EXPECT_EQ(role_names(second[2]), "pflegekraft ");
  EXPECT_EQ(users.get_all_roles()->size(), 6u);
  SQLite::Database other = folder.database();
  other.exec("BEGIN IMMEDIATE");
  EXPECT_TRUE(users.seed_default_roles()) << "a start with nothing to add must not wait for whoever writes";
  other.exec("ROLLBACK");

  // Where people have passwords, an account without one must not come back.
  ASSERT_TRUE(users.set_password(first[0].id, "hash", "salt"));
  ASSERT_TRUE(users.delete_user(second[2].id));
  EXPECT_EQ(seeded().get_all_users()->size(), 2u);
}

TEST(UserDb, AnAccountAndItsRolesChangeTogetherOrNotAtAll) {
  const support::DataFolder folder;
  UserDb users = seeded();
  const std::int64_t id = *users.create_user("jörg", "Jörg O'Brien", {}, {}, {3, 3}, false, {});
  EXPECT_EQ(role_names(**users.get_user_by_id(id)), "pflegekraft ");

  const User read = **users.get_user_by_id(id);
  EXPECT_FALSE(users.update_user(read, "jörg2", "Neu", false, {3, 3}, true));
  EXPECT_EQ(users.update_user(read, "admin", "Neu", true, {}, true).error().text,
            "UNIQUE constraint failed: users.username");
  EXPECT_FALSE(users.create_user("neu", "Neu", {}, {}, {99}, true, {})) << "a role that does not exist";
  User user = **users.get_user_by_id(id);
  EXPECT_EQ(user.username + role_names(user), "jörgpflegekraft ");
  EXPECT_EQ(users.get_all_users()->size(), 4u);

  ASSERT_TRUE(users.update_user(read, "jörg", "Jörg O'Brien", true, {}, false));
  EXPECT_TRUE((*users.get_user_by_id(id))->roles.empty());
  ASSERT_TRUE(users.delete_user(id));
  EXPECT_EQ(*users.get_user_by_id(id), std::nullopt);
}

TEST(UserDb, PasswordAndTokenComeAndGo) {
  const support::DataFolder folder;
  UserDb users = seeded();
  const std::int64_t id = users.get_all_users()->front().id;
  ASSERT_TRUE(users.set_password(id, "hash", "salt"));
  ASSERT_TRUE(users.clear_sync_token(id));
  User user = **users.get_user_by_id(id);
  EXPECT_EQ(user.password_salt, "salt");
  EXPECT_TRUE(!user.sync_enabled && !user.sync_token);
  ASSERT_TRUE(users.clear_password(id));
  ASSERT_TRUE(users.set_sync_token(id, "usr-1"));
  user = **users.get_user_by_id(id);
  EXPECT_TRUE(!user.password_hash && !user.password_salt && user.sync_enabled);
}

TEST(UserDb, BringsAnOlderTableUpToDate) {
  const support::DataFolder folder;
  folder.database().exec(
      "CREATE TABLE users (id INTEGER PRIMARY KEY AUTOINCREMENT, username TEXT NOT NULL UNIQUE, display_name TEXT NOT "
      "NULL, password_hash TEXT, password_salt TEXT, is_active INTEGER NOT NULL DEFAULT 1, created_at TEXT NOT NULL "
      "DEFAULT (datetime('now')), updated_at TEXT NOT NULL DEFAULT (datetime('now')));"
      "INSERT INTO users (username, display_name) VALUES ('alt', 'Alte Kollegin')");
  const auto users = UserDb::open();
  ASSERT_TRUE(users) << users.error().text;
  const std::vector<User> all = *users->get_all_users();
  ASSERT_EQ(all.size(), 1u);
  EXPECT_EQ(all[0].display_name, "Alte Kollegin");
  EXPECT_TRUE(!all[0].sync_enabled && !all[0].sync_token);
}
