#include "db/user_db.h"

#include "base/text.h"
#include "models/sync_token.h"

namespace db::user_db {
namespace {

constexpr char schema[] = R"(
CREATE TABLE IF NOT EXISTS roles (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL UNIQUE,
    display_name TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    is_system_role INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS users (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    username TEXT NOT NULL UNIQUE,
    display_name TEXT NOT NULL,
    password_hash TEXT,
    password_salt TEXT,
    is_active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE TABLE IF NOT EXISTS user_roles (
    user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    role_id INTEGER NOT NULL REFERENCES roles(id) ON DELETE CASCADE,
    PRIMARY KEY (user_id, role_id)
);
CREATE INDEX IF NOT EXISTS idx_user_roles_user ON user_roles(user_id);
CREATE INDEX IF NOT EXISTS idx_user_roles_role ON user_roles(role_id);)";

constexpr char select_users[] =
    "SELECT id, username, display_name, password_hash, password_salt, is_active, created_at, updated_at, "
    "sync_enabled, sync_token FROM users ";
constexpr char select_roles[] = "SELECT id, name, display_name, description, is_system_role FROM roles ";
constexpr char link_role[] = "INSERT OR IGNORE INTO user_roles (user_id, role_id) VALUES (?1, ?2)";

std::vector<Role> roles_of(SQLite::Database& connection, std::int64_t user_id) {
  return read_all<Role>(query(connection,
                              "SELECT r.id, r.name, r.display_name, r.description, r.is_system_role FROM roles r "
                              "JOIN user_roles ur ON ur.role_id = r.id WHERE ur.user_id = ?1 ORDER BY r.id",
                              user_id));
}

bool has_administrator(SQLite::Database& connection) {
  return query(connection,
               "SELECT 1 FROM users JOIN user_roles ON user_id = users.id JOIN roles ON roles.id = role_id "
               "WHERE is_active AND roles.name = 'admin'")
      .executeStep();
}

void expect_administrator(SQLite::Database& connection) {
  if (has_administrator(connection)) return;
  throw base::Failure(
      {"Das ist das letzte aktive Konto mit Administratorrechten. Es muss aktiv bleiben und diese Rolle "
       "behalten, bis ein anderes sie hat."});
}

void expect_new_name(SQLite::Database& connection, const std::string& display_name, std::int64_t own_id = 0) {
  SQLite::Statement names = query(connection, "SELECT display_name FROM users WHERE id <> ?1", own_id);
  while (names.executeStep())
    if (base::text::same_letters(base::text::trim(value_at<std::string>(names, 0)), base::text::trim(display_name)))
      throw base::Failure({"Diesen Anzeigenamen hat schon ein anderes Konto."});
}

}  // namespace

Result<UserDb> UserDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    UserDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    add_missing_column(*store.connection_, "users", "sync_enabled INTEGER NOT NULL DEFAULT 0");
    add_missing_column(*store.connection_, "users", "sync_token TEXT");
    return store;
  });
}

Result<> UserDb::seed_default_roles() {
  const Role roles[] = {{0, "admin", "Administrator:in", "Vollzugriff auf alle Funktionen"},
                        {0, "leitung", "Pflegedienstleitung", "Zugriff auf Analysen, Berichte und Personal"},
                        {0, "pflegekraft", "Pflegekraft", "Leistungserfassung, Pflegeberichte, Dokumentation"},
                        {0, "buchhaltung", "Buchhaltung", "Abrechnung, DTA, Rechnungsstellung, Mahnwesen"},
                        {0, "mitarbeiter", "Mitarbeiter:in", "Grundzugriff: Tourenplanung, Dienstplan, Pinnwand"},
                        {0, "gast", "Gast", "Eingeschränkter Zugriff: Pinnwand, Beratungsbesuch, Basis-Ansicht"}};
  return attempt([&] {
    for (const Role& role : roles) {
      // Asked first, since even an ignored insert waits for the write lock, and every start comes through here.
      if (query(*connection_, "SELECT 1 FROM roles WHERE name = ?1", role.name).executeStep()) continue;
      execute(*connection_,
              "INSERT OR IGNORE INTO roles (name, display_name, description, is_system_role) VALUES (?1, ?2, ?3, ?4)",
              role.name, role.display_name, role.description, true);
    }
  });
}

Result<> UserDb::seed_default_users() {
  struct Account {
    const char* username;
    const char* display_name;
    const char* role;
  };
  constexpr Account accounts[] = {
      {"admin", "Administrator", "admin"}, {"user", "Benutzer", "pflegekraft"}, {"gast", "Gast", "gast"}};
  return attempt([&] {
    if (query(*connection_, "SELECT 1 FROM users WHERE password_hash IS NOT NULL").executeStep()) return;
    for (const Account& account : accounts) {
      if (query(*connection_, "SELECT 1 FROM users WHERE username = ?1", account.username).executeStep()) continue;
      Transaction with_role(*connection_);
      execute(
          *connection_,
          "INSERT INTO users (username, display_name, is_active, sync_enabled, sync_token) VALUES (?1, ?2, 1, 1, ?3)",
          account.username, account.display_name, models::sync_token::for_user());
      const std::int64_t id = connection_->getLastInsertRowid();
      if (const auto role = take(get_role_by_name(account.role))) execute(*connection_, link_role, id, role->id);
      with_role.commit();
    }
  });
}

Result<std::int64_t> UserDb::create_user(const std::string& username, const std::string& display_name,
                                         const std::optional<std::string>& password_hash,
                                         const std::optional<std::string>& password_salt,
                                         const std::vector<std::int64_t>& role_ids, bool sync_enabled,
                                         const std::optional<std::string>& sync_token) {
  return attempt([&] {
    Transaction with_roles(*connection_);
    expect_new_name(*connection_, display_name);
    execute(*connection_,
            "INSERT INTO users (username, display_name, password_hash, password_salt, sync_enabled, sync_token) "
            "VALUES (?1, ?2, ?3, ?4, ?5, ?6)",
            username, display_name, password_hash, password_salt, sync_enabled, sync_token);
    const std::int64_t id = connection_->getLastInsertRowid();
    for (const std::int64_t role_id : role_ids) execute(*connection_, link_role, id, role_id);
    with_roles.commit();
    return id;
  });
}

Result<> UserDb::update_user(const User& read, const std::string& username, const std::string& display_name,
                             bool is_active, const std::vector<std::int64_t>& role_ids, bool sync_enabled,
                             const std::optional<std::string>& new_hash, const std::optional<std::string>& new_salt) {
  return attempt([&] {
    Transaction with_roles(*connection_);
    const std::int64_t id = read.id;
    expect_unchanged(take(get_user_by_id(id)), read);
    if (display_name != read.display_name) expect_new_name(*connection_, display_name, id);
    const bool administered = has_administrator(*connection_);
    execute(*connection_,
            "UPDATE users SET username = ?1, display_name = ?2, is_active = ?3, sync_enabled = ?4, "
            "password_hash = ifnull(?5, password_hash), password_salt = ifnull(?6, password_salt), "
            "updated_at = datetime('now') WHERE id = ?7",
            username, display_name, is_active, sync_enabled, new_hash, new_salt, id);
    execute(*connection_, "DELETE FROM user_roles WHERE user_id = ?1", id);
    for (const std::int64_t role_id : role_ids)
      execute(*connection_, "INSERT INTO user_roles (user_id, role_id) VALUES (?1, ?2)", id, role_id);
    if (administered) expect_administrator(*connection_);
    with_roles.commit();
  });
}

Result<> UserDb::delete_user(std::int64_t id) {
  return attempt([&] {
    Transaction unless_last(*connection_);
    const bool administered = has_administrator(*connection_);
    execute(*connection_, "DELETE FROM users WHERE id = ?1", id);  // the links go with it
    if (administered) expect_administrator(*connection_);
    unless_last.commit();
  });
}

Result<> UserDb::set_password(std::int64_t id, const std::string& hash, const std::string& salt) {
  return attempt([&] {
    execute(*connection_,
            "UPDATE users SET password_hash = ?1, password_salt = ?2, updated_at = datetime('now') WHERE id = ?3", hash,
            salt, id);
  });
}

Result<> UserDb::clear_password(std::int64_t id) {
  return attempt([&] {
    execute(*connection_,
            "UPDATE users SET password_hash = NULL, password_salt = NULL, updated_at = datetime('now') WHERE id = ?1",
            id);
  });
}

Result<> UserDb::set_sync_token(std::int64_t id, const std::string& token) {
  return attempt([&] {
    execute(*connection_,
            "UPDATE users SET sync_token = ?1, sync_enabled = 1, updated_at = datetime('now') WHERE id = ?2", token,
            id);
  });
}

Result<> UserDb::clear_sync_token(std::int64_t id) {
  return attempt([&] {
    execute(*connection_,
            "UPDATE users SET sync_token = NULL, sync_enabled = 0, updated_at = datetime('now') WHERE id = ?1", id);
  });
}

std::vector<User> UserDb::read_users(SQLite::Statement rows) const {
  std::vector<User> users;
  while (rows.executeStep()) {
    users.push_back({.id = value_at<std::int64_t>(rows, 0),
                     .username = value_at<std::string>(rows, 1),
                     .display_name = value_at<std::string>(rows, 2),
                     .password_hash = value_at<std::optional<std::string>>(rows, 3),
                     .password_salt = value_at<std::optional<std::string>>(rows, 4),
                     .is_active = value_at<bool>(rows, 5),
                     .created_at = value_at<std::string>(rows, 6),
                     .updated_at = value_at<std::string>(rows, 7),
                     .sync_enabled = readable_value_at<bool>(rows, 8).value_or(false),
                     .sync_token = readable_value_at<std::string>(rows, 9),
                     .roles = {}});
    users.back().roles = roles_of(*connection_, users.back().id);
  }
  return users;
}

Result<std::vector<User>> UserDb::get_all_users() const {
  return attempt([&] { return read_users(query(*connection_, std::string(select_users) + "ORDER BY username")); });
}

Result<std::optional<User>> UserDb::get_user_by_id(std::int64_t id) const {
  return attempt([&]() -> std::optional<User> {
    std::vector<User> found = read_users(query(*connection_, std::string(select_users) + "WHERE id = ?1", id));
    if (found.empty()) return std::nullopt;
    return std::move(found.front());
  });
}

Result<std::vector<Role>> UserDb::get_all_roles() const {
  return attempt([&] { return read_all<Role>(query(*connection_, std::string(select_roles) + "ORDER BY id")); });
}

Result<std::optional<Role>> UserDb::get_role_by_name(const std::string& name) const {
  return attempt(
      [&] { return read_first<Role>(query(*connection_, std::string(select_roles) + "WHERE name = ?1", name)); });
}

}  // namespace db::user_db
