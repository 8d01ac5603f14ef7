#include "db/database.h"

#include <chrono>
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "db/config_db.h"
#include "db/settings_db.h"
#include "models/user.h"
#include "support/data_folder.h"

using namespace std::chrono_literals;

namespace {

// Holds the database locked against everybody else, or only against other writers, for a while.
class Lock {
 public:
  Lock(const support::DataFolder& folder, std::chrono::milliseconds how_long, const char* begin = "BEGIN EXCLUSIVE")
      : database_(folder.database()) {
    database_.exec(begin);
    holder_ = std::thread([this, how_long] {
      std::this_thread::sleep_for(how_long);
      database_.exec("COMMIT");
    });
  }
  ~Lock() { holder_.join(); }

 private:
  SQLite::Database database_;
  std::thread holder_;
};

}  // namespace

TEST(Database, AWriteWaitsForALockThatIsSoonGone) {
  const support::DataFolder folder;
  auto store = db::settings_db::SettingsDb::open();
  ASSERT_TRUE(store);
  const Lock lock(folder, 3s);
  EXPECT_TRUE(store->set("company_name", "Pflege Süd"));
  EXPECT_EQ(*store->get("company_name"), "Pflege Süd");
}

TEST(Database, AWriteThatFindsNoWayInSaysSoAndLosesNothing) {
  const support::DataFolder folder;
  auto store = db::settings_db::SettingsDb::open();
  ASSERT_TRUE(store && store->set("company_name", "Pflege Süd"));
  {
    const Lock lock(folder, 6s);
    const auto refused = store->set("company_name", "Pflege Nord");
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().text, "Die Datenbank ist gerade gesperrt (database is locked)");
    EXPECT_EQ(refused.error().code, 5);
  }
  EXPECT_EQ(*store->get("company_name"), "Pflege Süd");
}

TEST(Database, ATransactionThatReadsFirstWaitsAsWell) {
  const support::DataFolder folder;
  const auto connection = db::open_connection(data_dir::db_path());
  ASSERT_TRUE(connection);
  (*connection)->exec("CREATE TABLE numbers (last INTEGER); INSERT INTO numbers VALUES (7)");
  const Lock lock(folder, 300ms, "BEGIN IMMEDIATE");
  const auto next = db::attempt([&] {
    db::Transaction together(**connection);
    const std::string last = support::value(**connection, "SELECT last FROM numbers");
    db::execute(**connection, "UPDATE numbers SET last = ?1 + 1", last);
    together.commit();
  });
  EXPECT_TRUE(next) << next.error().text;
}

TEST(Database, AForgottenValueIsAnErrorNotNull) {
  SQLite::Database database(":memory:", SQLite::OPEN_READWRITE);
  database.exec("CREATE TABLE tasks (id INTEGER, title TEXT)");
  const auto forgotten = db::attempt([&] { db::execute(database, "INSERT INTO tasks VALUES (?1, ?2)", 1); });
  ASSERT_FALSE(forgotten);
  EXPECT_EQ(forgotten.error().text, "1 Werte für 2 Plätze: INSERT INTO tasks VALUES (?1, ?2)");
  const auto misspelt =
      db::attempt([&] { db::execute_with(database, "INSERT INTO tasks VALUES (:id, :title)", models::user::Role()); });
  EXPECT_FALSE(misspelt);
}

TEST(Database, ColumnsMayBeSpeltWithOtherCapitals) {
  SQLite::Database database(":memory:", SQLite::OPEN_READWRITE);
  database.exec("CREATE TABLE roles (ID INTEGER, Name TEXT, display_name TEXT, is_system_role INTEGER)");
  db::add_missing_column(database, "roles", "name TEXT");
  db::add_missing_column(database, "roles", "description TEXT NOT NULL DEFAULT ''");
  database.exec("INSERT INTO roles VALUES (7, 'admin', '', 1, '')");
  EXPECT_EQ(db::read_all<models::user::Role>(db::query(database, "SELECT * FROM roles")).at(0).name, "admin");
}

TEST(Database, TwoProgramsMayStartAtTheSameMoment) {
  const support::DataFolder folder;
  for (int round = 0; round < 20; ++round) {
    const auto start = [file = folder.path() / fmt::format("{}.db", round)] { return db::open_all_stores(file); };
    auto other = std::async(std::launch::async, start);
    const auto opened = start();
    EXPECT_TRUE(opened) << opened.error().text;
    const auto other_opened = other.get();
    EXPECT_TRUE(other_opened) << other_opened.error().text;
  }
}

TEST(Database, EveryStoreOpensOnAFreshAndOnAnExistingFile) {
  const support::DataFolder folder;
  ASSERT_TRUE(db::open_all_stores());
  SQLite::Database database = folder.database();
  const char* schema = "SELECT group_concat(sql, ';') FROM sqlite_master";
  const std::string first = support::value(database, schema);
  ASSERT_TRUE(db::open_all_stores());
  EXPECT_EQ(support::value(database, schema), first);
  EXPECT_FALSE(db::open_all_stores("/nowhere/at/all.db"));

  const auto odd_name = folder.path() / "Büro #2 %41?mode=ro.db";
  ASSERT_TRUE(db::open_all_stores(odd_name));
  EXPECT_EQ(support::value(**db::open_connection(odd_name), schema), first);
}

TEST(Database, ForeignKeysHoldOnEveryConnection) {
  const support::DataFolder folder;
  const auto connection = db::open_connection(data_dir::db_path());
  ASSERT_TRUE(connection);
  EXPECT_EQ(support::value(**connection, "PRAGMA foreign_keys"), "1");
}

TEST(Database, ConversionErrorsNameTheColumn) {
  EXPECT_EQ(db::helpers::parse_date(3, "2023-02-29").error().text,
            "Spalte 3 (Text): \"2023-02-29\" hat nicht die Form JJJJ-MM-TT");
  EXPECT_FALSE(db::helpers::parse_datetime(0, "2024-03-07"));
  SQLite::Database database(":memory:");
  SQLite::Statement row = db::query(database, "SELECT 'zwölf' AS minutes, 3000000000 AS large");
  row.executeStep();
  const auto read = [&](int column) { return db::attempt([&] { return db::value_at<std::int32_t>(row, column); }); };
  EXPECT_EQ(read(0).error().text, "Spalte 0 (minutes): ganze Zahl erwartet, \"zwölf\" gefunden");
  EXPECT_FALSE(read(1));
}

TEST(ConfigDb, SwitchesEveryMenuEntryOnOnce) {
  const support::DataFolder folder;
  auto config = db::config_db::ConfigDb::open();
  ASSERT_TRUE(config);
  SQLite::Database database = folder.database();
  EXPECT_EQ(
      support::value(database, "SELECT count(*) FROM app_config WHERE key LIKE 'sidebar_visible_%' AND value = 'true'"),
      "40");
  ASSERT_TRUE(config->set_sidebar_visible("billing", false));
  config = db::config_db::ConfigDb::open();
  EXPECT_FALSE(config->is_sidebar_visible("billing"));
  EXPECT_TRUE(config->is_sidebar_visible("dashboard"));
  database.exec("UPDATE app_config SET value = x'00' WHERE key = 'sidebar_visible_dta'");
  config = db::config_db::ConfigDb::open();
  ASSERT_TRUE(config) << "one unreadable switch must not keep the program from starting";
  EXPECT_TRUE(config->is_sidebar_visible("dta"));

  for (const auto& [stored, read] :
       {std::pair{"1", true}, {"true", true}, {"TRUE", false}, {"yes", false}, {"", false}}) {
    ASSERT_TRUE(config->set("single_user_mode", stored));
    EXPECT_EQ(*config->get_bool("single_user_mode"), read) << stored;
  }
  EXPECT_EQ(*config->get("never_written"), std::nullopt);
}
