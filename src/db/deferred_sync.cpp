#include "db/deferred_sync.h"

#include "db/database.h"

namespace db::deferred_sync {

void begin(SQLite::Database& connection) {
  const auto mode = attempt([&] { return connection.execAndGet("PRAGMA journal_mode").getString(); });
  if (mode == "wal") connection.tryExec("PRAGMA synchronous = NORMAL");
}

void catch_up(SQLite::Database& connection) { connection.tryExec("PRAGMA wal_checkpoint"); }

}  // namespace db::deferred_sync
