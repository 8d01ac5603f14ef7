#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <fstream>
#include <iterator>

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "db/database.h"
#include "support/data_folder.h"

namespace {

namespace fs = std::filesystem;

// Runs SQL in another process, each time on a new connection. It begins before this one opens a database, since what
// SQLite knows of its locks does not survive a fork.
class OtherProgram {
 public:
  OtherProgram() {
    EXPECT_EQ(pipe(orders_.data()) + pipe(answers_.data()), 0);
    if (fork() != 0) return;
    close(orders_[1]);
    for (std::string sql; !(sql = read_line(orders_[0])).empty();) write_line(answers_[1], run(sql));
    _exit(0);
  }
  ~OtherProgram() { close(orders_[1]); }

  // The first value, or the refusal.
  std::string operator()(const std::string& sql) {
    write_line(orders_[1], sql);
    return read_line(answers_[0]);
  }

 private:
  static std::string run(const std::string& sql) {
    try {
      SQLite::Database database(data_dir::db_path().string(), SQLite::OPEN_READWRITE);
      return support::value(database, sql);
    } catch (const std::exception& refused) {
      return refused.what();
    }
  }
  static std::string read_line(int from) {
    std::string line;
    for (char byte; read(from, &byte, 1) == 1 && byte != '\n';) line += byte;
    return line;
  }
  static void write_line(int to, const std::string& line) {
    EXPECT_EQ(write(to, (line + '\n').data(), line.size() + 1), std::ssize(line) + 1);
  }

  std::array<int, 2> orders_, answers_;
};

// As a file chooser does with everything that it shows.
void look_into_folder() {
  for (const auto& entry : fs::directory_iterator(data_dir::folder())) std::ifstream(entry.path()).get();
}

int open_files(const fs::path& file) {
  int count = 0;
  std::error_code gone;
  for (const auto& entry : fs::directory_iterator("/proc/self/fd"))
    count += fs::read_symlink(entry.path(), gone).string().starts_with(file.string());
  return count;
}

struct FileLocks : testing::TestWithParam<const char*> {
  FileLocks() {
    folder.database().exec(std::string("PRAGMA journal_mode = ") + GetParam() + "; CREATE TABLE doses (given)");
  }

  support::DataFolder folder;
  OtherProgram other;
};

TEST_P(FileLocks, LastWhileSomethingElseReadsTheFiles) {
  auto ours = base::take(db::open_connection(data_dir::db_path()));
  ours->exec("BEGIN IMMEDIATE; INSERT INTO doses VALUES ('08:00')");
  look_into_folder();
  EXPECT_EQ(other("INSERT INTO doses VALUES ('twice')"), "database is locked");
  ours->exec("COMMIT");

  const bool with_log = fs::exists(data_dir::db_path().string() + "-wal");
  {
    SQLite::Statement reading(*ours, "SELECT given FROM doses");
    ASSERT_TRUE(reading.executeStep());
    look_into_folder();
    EXPECT_EQ(other("INSERT INTO doses VALUES ('12:00')"), with_log ? "NULL" : "database is locked");
    EXPECT_EQ(fs::exists(data_dir::db_path().string() + "-wal"), with_log);
  }
  EXPECT_EQ(other("INSERT INTO doses VALUES ('18:00')"), "NULL");
  EXPECT_EQ(support::value(*ours, "SELECT COUNT(*) FROM doses"), with_log ? "3" : "2");
  ours.reset();
  EXPECT_EQ(other("PRAGMA integrity_check"), "ok");
}

TEST_P(FileLocks, KeepNoConnectionOfTheSameProgramOut) {
  // The first one only reads, and the lock that it shares outlasts it.
  auto first = std::make_unique<SQLite::Database>(data_dir::db_path().string());
  auto reading = std::make_unique<SQLite::Statement>(*first, "SELECT COUNT(*) FROM doses");
  ASSERT_TRUE(reading->executeStep());
  const auto second = base::take(db::open_connection(data_dir::db_path()));
  second->exec("BEGIN IMMEDIATE; INSERT INTO doses VALUES ('08:00')");
  reading.reset();
  first.reset();
  EXPECT_EQ(other("INSERT INTO doses VALUES ('twice')"), "database is locked");
  second->exec("COMMIT");
  EXPECT_EQ(other("SELECT COUNT(*) FROM doses"), "1");
}

// A deleted backup would keep its room on the disk.
TEST_P(FileLocks, LeaveNoFileOpen) {
  const auto write = [] { return base::take(db::open_connection(data_dir::db_path()))->tryExec("DELETE FROM doses"); };
  EXPECT_EQ(write(), SQLite::OK);
  EXPECT_EQ(open_files(data_dir::db_path()), 0);

  const int strange = open(data_dir::db_path().c_str(), O_RDWR);
  struct flock all {};
  all.l_type = F_WRLCK;
  ASSERT_EQ(fcntl(strange, F_SETLK, &all), 0);
  EXPECT_EQ(base::take(db::open_connection(data_dir::db_path()))->tryExec("PRAGMA busy_timeout = 0; DELETE FROM doses"),
            SQLITE_BUSY);
  EXPECT_EQ(open_files(data_dir::db_path()), 1);
  close(strange);
}

INSTANTIATE_TEST_SUITE_P(, FileLocks, testing::Values("DELETE", "WAL"),
                         [](const auto& mode) { return std::string(mode.param); });

}  // namespace
