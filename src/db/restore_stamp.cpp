#include "db/restore_stamp.h"

#include <atomic>

#include <sqlite3.h>

#include "base/files.h"
#include "data_dir.h"

namespace db::restore_stamp {
namespace {

thread_local Stamp seen;
std::atomic<void (*)()> tell_refused = nullptr;

std::string file() { return data_dir::db_path().string() + ".restored"; }

int refuse_outdated(void*) {
  if (!is_outdated()) return 0;
  if (const auto tell = tell_refused.load()) tell();
  return 1;
}

}  // namespace

void remember() { seen = current(); }
void remember(Stamp stamp) { seen = std::move(stamp); }
Stamp remembered() { return seen; }

bool is_outdated() {
  if (!seen) return false;
  const auto there = base::files::read(file());
  return there && *there != *seen;
}

void watch(SQLite::Database& connection) { sqlite3_commit_hook(connection.getHandle(), refuse_outdated, nullptr); }
void when_refused(void (*tell)()) { tell_refused = tell; }

std::string current() { return base::files::read(file()).value_or(""); }

Result<> leave(const std::string& stamp) {
  remember(stamp);
  return base::files::write(file(), stamp);
}

}  // namespace db::restore_stamp
