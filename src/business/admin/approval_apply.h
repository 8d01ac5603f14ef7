#pragma once

#include <cstdint>
#include <string>

#include <nlohmann/json_fwd.hpp>

#include "db/approval_queue_db.h"

// What the kinds of the approval queue mean.
namespace business::approval_apply {

// Turns a payload into data, inside the queue's transaction: a service, an invoice with a service for each of its
// lines, or a billing package in a folder. The package is built on other connections, is not undone with the
// transaction, and is never sent.
base::Result<db::approval_queue_db::Applied> apply(db::approval_queue_db::ApprovalKind kind,
                                                   SQLite::Database& connection, const nlohmann::ordered_json& payload);

// Applies an approved item for the person at the inbox, with an entry in the audit log. The line that says what came
// of it, which is an error unless the item is now applied.
base::Result<std::string> apply_one(std::int64_t id);

}  // namespace business::approval_apply
