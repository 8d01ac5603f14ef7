#include "db/deferred_sync.h"

#include <sqlite3.h>

#include "db/database.h"

namespace db::deferred_sync {

void begin(SQLite::Database& connection) {
  const auto mode = attempt([&] { return connection.execAndGet("PRAGMA journal_mode").getString(); });
  if (mode == "wal") connection.tryExec("PRAGMA synchronous = NORMAL");
}

// The log itself is flushed: a checkpoint does nothing, and says nothing, while somebody reads an older state.
void catch_up(SQLite::Database& connection) {
  sqlite3_file* log = nullptr;
  int code = sqlite3_file_control(connection.getHandle(), "main", SQLITE_FCNTL_JOURNAL_POINTER, &log);
  if (code == SQLITE_OK && log && log->pMethods) code = log->pMethods->xSync(log, SQLITE_SYNC_FULL);
  if (code != SQLITE_OK) throw base::Failure({sqlite3_errstr(code), code});
}

}  // namespace db::deferred_sync
