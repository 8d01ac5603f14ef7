#pragma once

#include <cstddef>
#include <string>

#include "db/approval_queue_db.h"

// How an item of the approval queue reads. All of it is plain text.
namespace business::approval_texts {

using db::approval_queue_db::ApprovalItem;

std::string kind_label(const ApprovalItem& item);
std::string origin_text(const ApprovalItem& item);
// Whose record it would change, since the summary is only what the proposer says. Empty where it is nobody's.
std::string patient_text(const ApprovalItem& item);
// How many remarks the proposer's own check made; nothing where it made none.
std::optional<std::size_t> problems(const ApprovalItem& item);
std::string details(const ApprovalItem& item);

}  // namespace business::approval_texts
