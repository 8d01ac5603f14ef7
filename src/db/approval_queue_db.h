#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data_dir.h"
#include "db/database.h"

namespace db::approval_queue_db {

enum class ApprovalKind { Service, Invoice, Billing };

const char* as_str(ApprovalKind kind);
// The kind that a stored text means, if this program knows it.
std::optional<ApprovalKind> kind_of(std::string_view stored);

// A proposed change. It goes from "pending" to "rejected" or "approved", and from there to "applied" or "failed".
struct ApprovalItem {
  std::int64_t id = 0;
  std::string kind;
  std::string status;
  std::string origin;
  std::optional<std::string> agent;
  std::optional<std::string> session_id;
  std::string payload_json;
  std::string summary;
  std::optional<std::string> validation;
  std::optional<std::int64_t> audit_id;
  std::optional<std::string> applied_result;
  std::optional<std::int64_t> applied_ref;
  std::string created_at;
  std::optional<std::string> decided_at;

  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &ApprovalItem::id),
                      field("kind", &ApprovalItem::kind),
                      field("status", &ApprovalItem::status),
                      field("origin", &ApprovalItem::origin),
                      field("agent", &ApprovalItem::agent),
                      field("session_id", &ApprovalItem::session_id),
                      field("payload_json", &ApprovalItem::payload_json),
                      field("summary", &ApprovalItem::summary),
                      field("validation", &ApprovalItem::validation),
                      field("audit_id", &ApprovalItem::audit_id),
                      field("applied_result", &ApprovalItem::applied_result),
                      field("applied_ref", &ApprovalItem::applied_ref),
                      field("created_at", &ApprovalItem::created_at),
                      field("decided_at", &ApprovalItem::decided_at)};
  }
};

struct Proposal {
  ApprovalKind kind = ApprovalKind::Service;
  std::string origin = "ui";
  std::optional<std::string> agent;
  std::optional<std::string> session_id;
  std::string payload_json;
  std::string summary;
  std::optional<std::string> validation;
  std::optional<std::int64_t> audit_id;
  std::optional<std::string> client_idempotency_key;
};

// What came of an item: the record that it made, and a line about it.
struct Applied {
  std::optional<std::int64_t> reference;
  std::string text;
};

// Changes that wait for a person's consent. The queue knows nothing of what they mean.
class ApprovalQueueDb {
 public:
  using Operation = std::function<Result<Applied>(SQLite::Database&)>;

  static Result<ApprovalQueueDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The new item, or the one that this origin proposed under the same key, unless that was rejected or failed.
  Result<ApprovalItem> propose(const Proposal& proposal);
  // Refuses an item that is not pending.
  Result<ApprovalItem> decide(std::int64_t id, bool approve);
  // Runs the operation of an approved item, and commits its work together with the new status. Where the operation
  // fails, its work is undone and the result is the item, now "failed".
  Result<ApprovalItem> apply(std::int64_t id, const Operation& operation);

  Result<ApprovalItem> get(std::int64_t id) const;
  // Newest first. A text that is no status, such as "all", lets every item through.
  Result<std::vector<ApprovalItem>> list(const std::optional<std::string>& status, std::optional<ApprovalKind> kind,
                                         std::size_t limit) const;
  Result<std::int64_t> pending_count(std::optional<ApprovalKind> kind = {}) const;

 private:
  explicit ApprovalQueueDb(Connection connection) : connection_(std::move(connection)) {}

  // Moves the item on only from the status that it is expected in; whether it did.
  bool set_status(std::int64_t id, const char* from, const char* to, const std::optional<Applied>& result = {});
  ApprovalItem approved_item(std::int64_t id) const;
  // Nothing when the work is committed, else why it was undone.
  std::optional<std::string> carry_out(const ApprovalItem& item, const Operation& operation);

  Connection connection_;
};

}  // namespace db::approval_queue_db
