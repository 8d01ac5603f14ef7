#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::audit {

// One change to business data: what was done to which record, by whom, and when.
struct AuditLog {
  std::int64_t id = 0;
  std::string action;
  std::string entity_type;
  std::int64_t entity_id = 0;
  std::string changed_by;
  std::optional<std::string> old_value;
  std::optional<std::string> new_value;
  base::dates::DateTime created_at;
  std::optional<std::string> agent;
  std::optional<std::string> session_id;

  static constexpr const char* record_name = "AuditLog";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &AuditLog::id),
                      field("action", &AuditLog::action),
                      field("entity_type", &AuditLog::entity_type),
                      field("entity_id", &AuditLog::entity_id),
                      field("changed_by", &AuditLog::changed_by),
                      field("old_value", &AuditLog::old_value),
                      field("new_value", &AuditLog::new_value),
                      field("created_at", &AuditLog::created_at),
                      field("agent", &AuditLog::agent, base::Absent::left_out),
                      field("session_id", &AuditLog::session_id, base::Absent::left_out)};
  }
};

}  // namespace models::audit
