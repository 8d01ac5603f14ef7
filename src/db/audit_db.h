#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "db/deferred_sync.h"
#include "models/audit.h"

namespace db {
namespace audit_db {

// The audit log: rows are added, never changed or removed.
class AuditDb {
 public:
  static Result<AuditDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The id of the new entry, which carries the current time.
  Result<std::int64_t> log_with(const std::string& action, const std::string& entity_type, std::int64_t entity_id,
                                const std::string& changed_by, const std::optional<std::string>& old_value = {},
                                const std::optional<std::string>& new_value = {},
                                const std::optional<std::string>& agent = {},
                                const std::optional<std::string>& session_id = {});

  // Newest first; a negative limit means all.
  Result<std::vector<models::audit::AuditLog>> get_all(std::int64_t limit) const;

  void defer_sync() { deferred_sync::begin(*connection_); }

 private:
  explicit AuditDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace audit_db

// Notes a change that has been committed. The entry is written on a connection of its own, so a caller that still holds
// a transaction would make it wait and then lose it. A lost entry never troubles the caller.
void log_audit(const std::string& action, const std::string& entity_type, std::int64_t entity_id,
               const std::string& changed_by, const std::optional<std::string>& old_value = {},
               const std::optional<std::string>& new_value = {});

}  // namespace db
