#pragma once

#include <optional>
#include <string>

#include "base/crypto.h"
#include "db/database.h"

// A restore replaces the records under the windows of everybody else: what they show is gone, and the number in a form
// may be a stranger's by now. So it leaves a stamp beside the database. Whoever shows records remembers the one that
// was there, and once there is another, nothing that these windows write is stored.
//
// Each thread has its own memory. One that works for no window remembers nothing, and may always write.
namespace db::restore_stamp {

using Stamp = std::optional<std::string>;

// For the moment at which windows begin to read.
void remember();
// For a worker, which goes on with what its window remembered.
Stamp remembered();
void remember(Stamp stamp);

bool is_outdated();

// Keeps a connection to the live database from committing what an outdated window writes. `tell` is then called, on
// whatever thread that was.
void watch(SQLite::Database& connection);
void when_refused(void (*tell)());

// For the restore, whose own thread goes on. Where nothing was restored after all, it leaves the one from before again.
std::string current();
Result<> leave(const std::string& stamp = base::crypto::random_hex(16));

}  // namespace db::restore_stamp
