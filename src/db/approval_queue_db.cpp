#include "db/approval_queue_db.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include "base/text.h"

namespace db::approval_queue_db {
namespace {

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS approval_queue (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    origin TEXT NOT NULL DEFAULT 'ui',
    agent TEXT,
    session_id TEXT,
    payload_json TEXT NOT NULL,
    summary TEXT NOT NULL,
    validation TEXT,
    audit_id INTEGER,
    applied_result TEXT,
    applied_ref INTEGER,
    client_idempotency_key TEXT,
    created_at TEXT NOT NULL,
    decided_at TEXT
);
CREATE INDEX IF NOT EXISTS idx_approval_queue_status ON approval_queue (status, kind);
CREATE INDEX IF NOT EXISTS idx_approval_queue_idem ON approval_queue (origin, client_idempotency_key);)";

std::optional<std::string> stored(std::optional<ApprovalKind> kind) {
  return kind ? std::optional<std::string>(as_str(*kind)) : std::nullopt;
}

base::Failure not_approved(const ApprovalItem& item) {
  return base::Failure({fmt::format("Antrag #{} ist nicht genehmigt (status: {})", item.id, item.status), SQLITE_AUTH});
}

}  // namespace

const char* as_str(ApprovalKind kind) {
  return kind == ApprovalKind::Service ? "service" : kind == ApprovalKind::Invoice ? "invoice" : "billing";
}

std::optional<ApprovalKind> kind_of(std::string_view stored) {
  if (stored == "care_service") return ApprovalKind::Service;
  for (const ApprovalKind kind : {ApprovalKind::Service, ApprovalKind::Invoice, ApprovalKind::Billing})
    if (stored == as_str(kind)) return kind;
  return std::nullopt;
}

Result<ApprovalQueueDb> ApprovalQueueDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    ApprovalQueueDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    return store;
  });
}

Result<ApprovalItem> ApprovalQueueDb::propose(const Proposal& proposal) {
  return attempt([&] {
    Transaction once(*connection_);
    const auto& key = proposal.client_idempotency_key;
    if (key && !base::text::trim(*key).empty()) {
      const auto earlier = read_first<ApprovalItem>(
          query(*connection_,
                "SELECT * FROM approval_queue WHERE origin = ?1 AND client_idempotency_key = ?2 "
                "AND status IN ('pending', 'approved', 'applied') ORDER BY id DESC LIMIT 1",
                proposal.origin, key));
      if (earlier) return *earlier;
    }
    execute(*connection_,
            "INSERT INTO approval_queue (kind, origin, agent, session_id, payload_json, summary, validation, audit_id, "
            "client_idempotency_key, created_at) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10)",
            as_str(proposal.kind), proposal.origin, proposal.agent, proposal.session_id, proposal.payload_json,
            proposal.summary, proposal.validation, proposal.audit_id, key, base::dates::now());
    ApprovalItem item = take(get(connection_->getLastInsertRowid()));
    once.commit();
    return item;
  });
}

Result<ApprovalItem> ApprovalQueueDb::decide(std::int64_t id, bool approve) {
  return attempt([&] {
    const bool decided = set_status(id, "pending", approve ? "approved" : "rejected");
    ApprovalItem item = take(get(id));
    if (!decided)
      throw base::Failure(
          {fmt::format("Antrag #{} ist bereits {} (nur pending kann entschieden werden)", id, item.status),
           SQLITE_AUTH});
    return item;
  });
}

Result<ApprovalItem> ApprovalQueueDb::apply(std::int64_t id, const Operation& operation) {
  return attempt([&] {
    if (const auto reason = carry_out(approved_item(id), operation))
      set_status(id, "approved", "failed", Applied{.text = *reason});
    return take(get(id));
  });
}

std::optional<std::string> ApprovalQueueDb::carry_out(const ApprovalItem& item, const Operation& operation) {
  // A package is built on other connections: the write lock would keep them out, and anything read here before them
  // would be too old to write on afterwards.
  const bool elsewhere = kind_of(item.kind) == ApprovalKind::Billing;
  SQLite::Transaction together(
      *connection_, elsewhere ? SQLite::TransactionBehavior::DEFERRED : SQLite::TransactionBehavior::IMMEDIATE);
  if (!elsewhere) approved_item(item.id);
  const Result<Applied> done = operation(*connection_);
  if (!done) return done.error().text;
  if (!set_status(item.id, "approved", "applied", *done)) throw not_approved(take(get(item.id)));
  const Result<> committed = attempt([&] { together.commit(); });
  if (!committed) return "Commit fehlgeschlagen: " + committed.error().text;
  return std::nullopt;
}

ApprovalItem ApprovalQueueDb::approved_item(std::int64_t id) const {
  ApprovalItem item = take(get(id));
  if (item.status != "approved") throw not_approved(item);
  return item;
}

bool ApprovalQueueDb::set_status(std::int64_t id, const char* from, const char* to,
                                 const std::optional<Applied>& result) {
  return execute(*connection_,
                 "UPDATE approval_queue SET status = ?3, decided_at = ?4, applied_result = COALESCE(?5, "
                 "applied_result), applied_ref = COALESCE(?6, applied_ref) WHERE id = ?1 AND status = ?2",
                 id, from, to, base::dates::now(), result ? std::optional(result->text) : std::nullopt,
                 result ? result->reference : std::nullopt) > 0;
}

Result<ApprovalItem> ApprovalQueueDb::get(std::int64_t id) const {
  return attempt([&] {
    auto item = read_first<ApprovalItem>(query(*connection_, "SELECT * FROM approval_queue WHERE id = ?1", id));
    if (!item) throw base::Failure({fmt::format("Antrag #{} nicht gefunden", id)});
    return std::move(*item);
  });
}

Result<std::vector<ApprovalItem>> ApprovalQueueDb::list(const std::optional<std::string>& status,
                                                        std::optional<ApprovalKind> kind, std::size_t limit) const {
  return attempt([&] {
    return read_all<ApprovalItem>(
        query(*connection_,
              "SELECT * FROM approval_queue "
              "WHERE (status = ?1 OR ?1 NOT IN ('pending', 'approved', 'rejected', 'applied', 'failed')) "
              "AND kind = ifnull(?2, kind) ORDER BY created_at DESC, id DESC LIMIT ?3",
              status.value_or("all"), stored(kind), limit));
  });
}

Result<std::int64_t> ApprovalQueueDb::pending_count(std::optional<ApprovalKind> kind) const {
  return attempt([&] {
    SQLite::Statement row =
        query(*connection_, "SELECT COUNT(*) FROM approval_queue WHERE status = 'pending' AND kind = ifnull(?1, kind)",
              stored(kind));
    row.executeStep();
    return value_at<std::int64_t>(row, 0);
  });
}

}  // namespace db::approval_queue_db
