#include "db/staff_db.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include "db/audit_db.h"
#include "models/sync_token.h"

namespace db::staff_db {
namespace {

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS staff (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    first_name TEXT NOT NULL,
    last_name TEXT NOT NULL,
    role TEXT NOT NULL DEFAULT 'Pflegefachkraft',
    phone TEXT,
    email TEXT,
    qualification TEXT,
    qualifications TEXT NOT NULL DEFAULT '',
    ik_number TEXT,
    address TEXT,
    notes TEXT,
    active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
);)";

constexpr const char* newer_columns[] = {"qualifications TEXT NOT NULL DEFAULT ''",
                                         "street TEXT",
                                         "street_number TEXT",
                                         "postal_code TEXT",
                                         "city TEXT",
                                         "sync_token TEXT"};

using base::dates::Instant;

// The record's times carry a zone, the table's do not: they pass from one to the other without being shifted.
Instant as_stored(base::dates::DateTime time) { return Instant(time.time_since_epoch()); }

std::vector<StaffMember> read_members(SQLite::Statement rows) {
  std::vector<StaffMember> members;
  while (rows.executeStep()) {
    StaffMember& member = members.emplace_back();
    base::for_each_field<StaffMember>([&](const auto& field) {
      auto& value = member.*field.member;
      using Value = std::remove_reference_t<decltype(value)>;
      const int column = column_named(rows, field.name);
      if constexpr (std::same_as<Value, Instant>)
        value = as_stored(value_at<base::dates::DateTime>(rows, column));
      else if constexpr (std::same_as<Value, std::string>)
        value = value_at<std::optional<std::string>>(rows, column).value_or("");
      else
        value = value_at<Value>(rows, column);
    });
  }
  return members;
}

int write_member(SQLite::Database& connection, std::string sql, const StaffMember& member) {
  for (const std::string time : {":created_at", ":updated_at"})
    sql = base::text::replace_all(sql, time, "replace(substr(" + time + ", 1, 19), 'T', ' ')");
  return execute_with(connection, sql, member);
}

void expect_member(int changed_rows, std::int64_t id) {
  if (changed_rows == 0) throw base::Failure(not_found(id));
}

}  // namespace

base::Error not_found(std::int64_t id) { return {fmt::format("Mitarbeiter mit ID {} nicht gefunden", id)}; }

Result<> ensure_schema(SQLite::Database& connection) {
  return attempt([&] {
    connection.exec(schema);
    for (const char* declaration : newer_columns) add_missing_column(connection, "staff", declaration);
  });
}

Result<StaffDb> StaffDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    StaffDb store(take(open_connection(file)));
    take(ensure_schema(*store.connection_));
    return store;
  });
}

std::int64_t StaffDb::insert_with_token(const std::vector<std::string>& columns, const StaffMember& member) {
  Transaction with_token(*connection_);
  write_member(*connection_, insert_into("staff", columns), member);
  const std::int64_t id = connection_->getLastInsertRowid();
  // A second statement, so that change capture logs the row and its token as it does everywhere.
  execute(*connection_, "UPDATE staff SET sync_token = ?1 WHERE id = ?2",
          member.sync_token ? *member.sync_token : models::sync_token::for_user(), id);
  with_token.commit();
  return id;
}

Result<std::int64_t> StaffDb::insert(const StaffMember& member) {
  return attempt([&] {
    const std::int64_t id = insert_with_token(columns_of<StaffMember>({"id", "sync_token"}), member);
    log_audit("create", "staff", id, "user", {}, member.first_name);
    return id;
  });
}

Result<int> StaffDb::update(const StaffMember& member) {
  return attempt([&] {
    const int changed = write_member(
        *connection_, update_by_id("staff", columns_of<StaffMember>({"id", "sync_token", "created_at"})), member);
    log_audit("update", "staff", member.id, "user", {}, member.first_name);
    return changed;
  });
}

Result<> StaffDb::save_details(const StaffMember& member, const StaffMember& read) {
  return attempt([&] {
    std::vector<std::string> columns = {"first_name",    "last_name", "role",    "phone", "email",
                                        "qualification", "ik_number", "address", "notes", "updated_at"};
    StaffMember stamped = member;
    stamped.created_at = stamped.updated_at = as_stored(base::dates::now());
    if (member.id == 0) {
      columns.emplace_back("created_at");
      insert_with_token(columns, stamped);
      return;
    }
    Transaction unless_changed(*connection_);
    expect_unchanged(take(get_by_id(member.id)), read);
    write_member(*connection_, update_by_id("staff", columns), stamped);
    unless_changed.commit();
  });
}

Result<> StaffDb::set_active(std::int64_t id, bool active) {
  return attempt([&] {
    expect_member(execute(*connection_, "UPDATE staff SET active = ?1, updated_at = ?2 WHERE id = ?3", active,
                          base::dates::now(), id),
                  id);
  });
}

Result<int> StaffDb::remove(std::int64_t id) {
  return attempt([&] {
    Transaction unless_needed(*connection_);
    // The table of shifts refers to nobody, and an old roster would lose the name.
    if (has_table(*connection_, "shifts") &&
        query(*connection_, "SELECT 1 FROM shifts WHERE staff_id = ?1", id).executeStep())
      throw base::Failure({"Zu diesem Mitarbeiter gibt es Schichten.", SQLITE_CONSTRAINT_FOREIGNKEY});
    const int deleted = execute(*connection_, "DELETE FROM staff WHERE id = ?1", id);
    unless_needed.commit();
    return deleted;
  });
}

Result<std::vector<StaffMember>> StaffDb::get_all() const {
  return attempt([&] { return read_members(query(*connection_, "SELECT * FROM staff ORDER BY last_name, id")); });
}

Result<std::optional<StaffMember>> StaffDb::get_by_id(std::int64_t id) const {
  return attempt([&] {
    const auto found = read_members(query(*connection_, "SELECT * FROM staff WHERE id = ?1", id));
    return found.empty() ? std::nullopt : std::optional(found.front());
  });
}

Result<std::vector<StaffRow>> StaffDb::get_rows() const {
  return attempt([&] {
    return read_all<StaffRow>(query(*connection_, R"(SELECT id, ifnull(first_name, '') AS first_name,
        ifnull(last_name, '') AS last_name, ifnull(role, '') AS role, ifnull(phone, '') AS phone,
        active IS 1 AS active, nullif(sync_token, '') AS sync_token FROM staff ORDER BY last_name, id)"));
  });
}

Result<std::vector<StaffRow>> StaffDb::get_active_staff() const {
  auto rows = get_rows();
  if (rows) std::erase_if(*rows, [](const StaffRow& row) { return !row.active; });
  return rows;
}

Result<std::string> StaffDb::sync_token_of(std::int64_t id) {
  return attempt([&] {
    const auto stored = [&] {
      SQLite::Statement row = query(*connection_, "SELECT ifnull(sync_token, '') FROM staff WHERE id = ?1", id);
      if (!row.executeStep()) throw base::Failure(not_found(id));
      return value_at<std::string>(row, 0);
    };
    if (stored().empty()) take(set_sync_token(id, models::sync_token::for_user()));
    return stored();
  });
}

Result<int> StaffDb::set_sync_token(std::int64_t id, const std::string& token) {
  return attempt([&] {
    return execute(*connection_, "UPDATE staff SET sync_token = ?1, updated_at = datetime('now') WHERE id = ?2", token,
                   id);
  });
}

}  // namespace db::staff_db
