#pragma once

#include <SQLiteCpp/SQLiteCpp.h>

// For a job of thousands of small transactions, most of whose time would be spent waiting for the disk. Each of them is
// still whole or absent, whatever happens; only a power cut before `catch_up` may take the last ones back.
namespace db::deferred_sync {

// Changes nothing for a file without a write-ahead log, which a power cut could then damage.
void begin(SQLite::Database& connection);
// For all connections to the file. Inside `attempt`: it throws when the disk refuses.
void catch_up(SQLite::Database& connection);

}  // namespace db::deferred_sync
