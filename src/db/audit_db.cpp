#include "db/audit_db.h"

#include "db/rows.h"

using models::audit::AuditLog;

namespace db {
namespace audit_db {
namespace {

AuditLog read_entry(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .action = value_at<std::string>(row, 1),
          .entity_type = value_at<std::string>(row, 2),
          .entity_id = value_at<std::int64_t>(row, 3),
          .changed_by = value_at<std::string>(row, 4),
          .old_value = value_at<std::optional<std::string>>(row, 5),
          .new_value = value_at<std::optional<std::string>>(row, 6),
          // One entry with a damaged time must not hide all others.
          .created_at = base::dates::parse_datetime(value_at<std::string>(row, 7)).value_or(base::dates::now()),
          .agent = readable_value_at<std::string>(row, 8),
          .session_id = readable_value_at<std::string>(row, 9)};
}

}  // namespace

Result<AuditDb> AuditDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    AuditDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS audit_log (
                id INTEGER PRIMARY KEY AUTOINCREMENT,
                action TEXT NOT NULL,
                entity_type TEXT NOT NULL,
                entity_id INTEGER NOT NULL,
                changed_by TEXT NOT NULL DEFAULT 'system',
                old_value TEXT,
                new_value TEXT,
                created_at TEXT NOT NULL
            );)");
    add_missing_column(*store.connection_, "audit_log", "agent TEXT");
    add_missing_column(*store.connection_, "audit_log", "session_id TEXT");
    return store;
  });
}

Result<std::int64_t> AuditDb::log_with(const std::string& action, const std::string& entity_type,
                                       std::int64_t entity_id, const std::string& changed_by,
                                       const std::optional<std::string>& old_value,
                                       const std::optional<std::string>& new_value,
                                       const std::optional<std::string>& agent,
                                       const std::optional<std::string>& session_id) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO audit_log (action, entity_type, entity_id, changed_by, old_value, new_value, created_at, "
            "agent, session_id) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)",
            action, entity_type, entity_id, changed_by, old_value, new_value, base::dates::now(), agent, session_id);
    return connection_->getLastInsertRowid();
  });
}

Result<std::vector<AuditLog>> AuditDb::get_all(std::int64_t limit) const {
  return attempt([&] {
    return read_rows(query(*connection_,
                           "SELECT id, action, entity_type, entity_id, changed_by, old_value, new_value, "
                           "created_at, agent, session_id FROM audit_log ORDER BY created_at DESC LIMIT ?1",
                           limit),
                     read_entry);
  });
}

}  // namespace audit_db

void log_audit(const std::string& action, const std::string& entity_type, std::int64_t entity_id,
               const std::string& changed_by, const std::optional<std::string>& old_value,
               const std::optional<std::string>& new_value) {
  if (auto log = audit_db::AuditDb::open())
    static_cast<void>(log->log_with(action, entity_type, entity_id, changed_by, old_value, new_value));
}

}  // namespace db
