#include "db/audit_db.h"

#include <gtest/gtest.h>

#include "support/data_folder.h"

// How a store is tested: on a real file in a folder of its own, by what comes back and what stands in the table.
using db::audit_db::AuditDb;

TEST(AuditDb, KeepsEntriesNewestFirst) {
  const support::DataFolder folder;
  auto log = AuditDb::open();
  ASSERT_TRUE(log) << log.error().text;
  EXPECT_EQ(log->log_with("create", "payer", 4, "user", {}, "Groß & Klein"), 1);
  EXPECT_EQ(log->log_with("invoice_status_change", "invoice", 9, "system", "geplant", "erstellt"), 2);
  folder.database().exec("UPDATE audit_log SET created_at = '2024-03-07 09:05:00' WHERE id = 1");

  const auto newest = log->get_all(1);
  ASSERT_TRUE(newest) << newest.error().text;
  ASSERT_EQ(newest->size(), 1u);
  EXPECT_EQ(newest->front().old_value, "geplant");
  EXPECT_EQ(newest->front().agent, std::nullopt);

  const auto all = log->get_all(std::numeric_limits<std::int64_t>::max());
  ASSERT_TRUE(all);
  ASSERT_EQ(all->size(), 2u);
  EXPECT_EQ(all->back().new_value, "Groß & Klein");
  EXPECT_EQ(base::dates::format(all->back().created_at), "2024-03-07 09:05:00");
}

TEST(AuditDb, BringsAnOlderTableUpToDate) {
  const support::DataFolder folder;
  folder.database().exec(R"(
    CREATE TABLE audit_log (id INTEGER PRIMARY KEY AUTOINCREMENT, action TEXT NOT NULL, entity_type TEXT NOT NULL,
      entity_id INTEGER NOT NULL, changed_by TEXT NOT NULL DEFAULT 'system', old_value TEXT, new_value TEXT,
      created_at TEXT NOT NULL);
    INSERT INTO audit_log (action, entity_type, entity_id, created_at) VALUES ('create', 'staff', 1, 'gestern');)");
  const auto log = AuditDb::open();
  ASSERT_TRUE(log) << log.error().text;
  const auto entries = log->get_all(-1);
  ASSERT_TRUE(entries) << entries.error().text;
  ASSERT_EQ(entries->size(), 1u);
  EXPECT_EQ(entries->front().changed_by, "system");
  // A time that nobody can read becomes the current one.
  EXPECT_LT(base::dates::now() - entries->front().created_at, std::chrono::minutes(1));
}

TEST(AuditDb, ALostEntryNeverTroublesTheCaller) {
  const support::DataFolder folder;
  db::log_audit("create", "payer", 1, "user", {}, "AOK");
  SQLite::Database database = folder.database();
  EXPECT_EQ(support::value(database, "SELECT new_value FROM audit_log"), "AOK");

  setenv("KESTROWANDELIN_DB", "/nowhere/at/all.db", 1);
  testing::internal::CaptureStderr();
  db::log_audit("create", "payer", 2, "user");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}
