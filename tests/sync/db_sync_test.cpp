#include "sync/db_sync.h"

#include <gtest/gtest.h>

#include "base/log.h"
#include "db/patient_db.h"
#include "support/data_folder.h"

using syncing::db_sync::init_for_user;

namespace {

class ChangeCapture : public testing::Test {
 protected:
  ChangeCapture() {
    setenv("HOSTNAME", "Anna's PC", 1);
    base::log::send_to([this](auto, const std::string& text) { log += text + "\n"; });
  }
  ~ChangeCapture() override { base::log::send_to({}); }

  std::string value(const std::string& sql) { return support::value(database, sql); }

  support::DataFolder folder;
  SQLite::Database database = folder.database();
  std::string log;
};

}  // namespace

TEST_F(ChangeCapture, LogsEveryChangeWithBothImages) {
  database.exec("CREATE TABLE tasks (id INTEGER PRIMARY KEY, title TEXT, \"order\" INTEGER)");
  init_for_user({"tasks", "budgets"});
  EXPECT_EQ(log,
            "[Sync/DB] Tabelle 'budgets' existiert nicht – überspringe Trigger\n"
            "[Sync/DB] sync_log initialisiert, 2 Tabellen überwacht\n");

  database.exec("INSERT INTO tasks VALUES (7, 'Wunde prüfen', 1)");
  EXPECT_EQ(value("SELECT data FROM sync_log"), R"({"id":7,"title":"Wunde prüfen","order":1})");
  database.exec("UPDATE tasks SET title = 'erledigt' WHERE id = 7");
  EXPECT_EQ(value("SELECT operation || old_data || data FROM sync_log WHERE seq = 2"),
            R"(update{"id":7,"title":"Wunde prüfen","order":1}{"id":7,"title":"erledigt","order":1})");
  EXPECT_EQ(value("SELECT seq FROM sync_row_meta WHERE table_name = 'tasks' AND row_id = 7"), "2");
  database.exec("DELETE FROM tasks");
  EXPECT_EQ(value("SELECT operation || ifnull(data, '-') FROM sync_log WHERE seq = 3"), "delete-");
  EXPECT_TRUE(value("SELECT device_id FROM sync_log").ends_with("-Anna's PC"));

  database.exec("UPDATE sync_suppress SET suppress = 1; INSERT INTO tasks VALUES (8, 'still', 1)");
  EXPECT_EQ(value("SELECT count(*) FROM sync_log"), "3");
}

TEST_F(ChangeCapture, SurvivesTheConflictRuleOfTheWritingStatement) {
  database.exec("CREATE TABLE tasks (id INTEGER PRIMARY KEY, title TEXT)");
  init_for_user({"tasks"});
  for (int round = 0; round < 3; ++round) {
    database.exec("INSERT INTO tasks VALUES (1, 'a') ON CONFLICT DO UPDATE SET title = title || 'a'");
    database.exec("INSERT OR REPLACE INTO tasks VALUES (2, 'b')");
    database.exec("INSERT OR IGNORE INTO tasks VALUES (3, 'c')");
    database.exec("UPDATE OR ABORT tasks SET title = 'd' WHERE id = 3");
  }
  EXPECT_EQ(value("SELECT title FROM tasks WHERE id = 1"), "aaa");
  EXPECT_EQ(value("SELECT count(*) FROM sync_row_meta m WHERE seq = (SELECT max(seq) FROM sync_log l WHERE l.row_id = "
                  "m.row_id)"),
            "3");
}

TEST_F(ChangeCapture, CapturesAPatientOfAllColumns) {
  auto patients = db::patient_db::PatientDb::open();
  ASSERT_TRUE(patients);
  init_for_user({"patients"});
  db::patient_db::Patient patient;
  patient.first_name = "Jörg";
  patient.last_name = "O'Brien";
  patient.birth_date = *base::dates::parse_date("1950-03-07");
  ASSERT_EQ(patients->insert(patient), 1);
  EXPECT_EQ(value("SELECT json_extract(data, '$.last_name') FROM sync_log WHERE operation = 'insert'"), "O'Brien");
  EXPECT_EQ(value("SELECT count(*) FROM sync_log WHERE operation = 'update'"), "1");
}

TEST_F(ChangeCapture, RefusesNamesThatAreNoSynchronisedTable) {
  init_for_user({"first_call"});
  for (const auto& [name, reason] : {std::pair{"tasks; DROP TABLE users", "enthält ungültige Zeichen"},
                                     {"users", "ist nicht in der Sync-Whitelist"}}) {
    log.clear();
    database.exec("CREATE TABLE IF NOT EXISTS users (id INTEGER); CREATE TABLE IF NOT EXISTS staff (id INTEGER)");
    init_for_user({name, "staff"});
    EXPECT_NE(log.find(reason), std::string::npos) << log;
    EXPECT_EQ(value("SELECT count(*) FROM sqlite_master WHERE type = 'trigger'"), "0");
  }
}
