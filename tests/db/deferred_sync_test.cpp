#include "db/deferred_sync.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "support/data_folder.h"

TEST(DeferredSync, AsksTheDiskWhileSomebodyReadsAndTellsItsRefusal) {
  const support::DataFolder folder;
  SQLite::Database writer = folder.database(), reader = folder.database();
  writer.exec("PRAGMA journal_mode = WAL; CREATE TABLE sums (euros); PRAGMA wal_checkpoint");
  reader.exec("BEGIN; SELECT * FROM sums");
  db::deferred_sync::begin(writer);
  writer.exec("INSERT INTO sums VALUES (1)");
  const auto catch_up = [&] { return db::attempt([&] { db::deferred_sync::catch_up(writer); }).has_value(); };
  EXPECT_TRUE(catch_up());

  sqlite3_file* log = nullptr;
  sqlite3_file_control(writer.getHandle(), "main", SQLITE_FCNTL_JOURNAL_POINTER, &log);
  sqlite3_io_methods failing_disk = *log->pMethods;
  failing_disk.xSync = [](sqlite3_file*, int) { return SQLITE_IOERR_FSYNC; };
  const sqlite3_io_methods* disk = std::exchange(log->pMethods, &failing_disk);
  EXPECT_FALSE(catch_up());
  log->pMethods = disk;
}
