#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/staff.h"

namespace db::staff_db {

using models::staff::StaffMember;
using models::staff::StaffRow;

// The care workers. Lists are ordered by last name; texts that are NULL read as empty.
class StaffDb {
 public:
  static Result<StaffDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Whole records, as an import brings them; both leave an audit entry. A new member without token gets one, and an
  // update touches neither the token nor `created_at`. They return the new id and the number of changed rows.
  Result<std::int64_t> insert(const StaffMember& member);
  Result<int> update(const StaffMember& member);

  // What the office types in: names, role, phone, e-mail, qualification, IK number, address and notes. All else keeps
  // its value. With the id 0 it adds an active member, else it changes the one that was `read`, unless somebody else
  // has.
  Result<> save_details(const StaffMember& member, const StaffMember& read = {});
  Result<> set_active(std::int64_t id, bool active);
  // The number of deleted rows. Somebody who has visits or shifts stays, which is an error.
  Result<int> remove(std::int64_t id);

  Result<std::vector<StaffMember>> get_all() const;
  Result<std::optional<StaffMember>> get_by_id(std::int64_t id) const;
  Result<std::vector<StaffRow>> get_rows() const;
  Result<std::vector<StaffRow>> get_active_staff() const;

  // The member's stored token. A member who has none gets one.
  Result<std::string> sync_token_of(std::int64_t id);
  Result<int> set_sync_token(std::int64_t id, const std::string& token);

 private:
  explicit StaffDb(Connection connection) : connection_(std::move(connection)) {}

  std::int64_t insert_with_token(const std::vector<std::string>& columns, const StaffMember& member);

  Connection connection_;
};

Result<> ensure_schema(SQLite::Database& connection);

// What is said of a member whom somebody else has deleted.
base::Error not_found(std::int64_t id);

}  // namespace db::staff_db
