#include <linux/capability.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <fstream>
#include <iterator>

#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"

// The windowed start, on the program itself.
namespace {

namespace fs = std::filesystem;

std::string content(const fs::path& file) {
  std::ifstream stream(file);
  return {std::istreambuf_iterator<char>(stream), {}};
}

class Desktop : public testing::Test {
 protected:
  Desktop() { setenv("ASAN_OPTIONS", "detect_leaks=0", 1); }  // what GTK stands on keeps memory to the end
  ~Desktop() override {
    if (program_ > 0) end();
  }

  void start(const std::vector<std::string>& arguments = {}) {
    std::array<int, 2> ends;
    ASSERT_EQ(pipe(ends.data()), 0);
    program_ = fork();
    if (program_ == 0) {
      prctl(PR_CAPBSET_DROP, CAP_DAC_OVERRIDE);  // else root may write everything
      dup2(ends[1], STDERR_FILENO);
      std::string program = support::program();
      std::vector<char*> words{program.data()};
      for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
      words.push_back(nullptr);
      execv(words[0], words.data());
      _exit(127);
    }
    close(ends[1]);
    errors_ = ends[0];
  }
  // Everything on standard error up to those words, or to the end of the program.
  std::string errors_until(const std::string& words) {
    std::string text;
    for (char byte; text.find(words) == std::string::npos && read(errors_, &byte, 1) == 1;) text += byte;
    return text;
  }
  int end(int signal = SIGTERM) {
    kill(program_, signal);
    int status = 0;
    waitpid(std::exchange(program_, 0), &status, 0);
    close(errors_);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  // Without a screen there is nobody to close a message, so the program ends by itself.
  std::pair<int, std::string> run_without_screen() {
    for (const char* screen : {"DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(screen);
    start();
    std::string errors = errors_until("never said");
    int status = 0;
    waitpid(std::exchange(program_, 0), &status, 0);
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, std::move(errors)};
  }
  std::vector<fs::path> set_aside() const {
    std::vector<fs::path> files;
    for (const auto& file : fs::directory_iterator(folder.path()))
      if (file.path().filename().string().starts_with("kestrowandelin.db.corrupt-")) files.push_back(file.path());
    std::sort(files.begin(), files.end());
    return files;
  }

  support::DataFolder folder;
  pid_t program_ = 0;
  int errors_ = -1;
};

}  // namespace

TEST_F(Desktop, SetsADamagedFileAsideAndStartsAfresh) {
  const std::string damaged = "Das war einmal eine Datenbank. " + std::string(5000, 'x');
  const fs::path file = folder.path() / "praxis.db";
  std::ofstream(file) << damaged;
  std::ofstream(file.string() + "-shm") << "beside";
  std::ofstream(folder.path() / "Kestrowandelin.exe.running") << " pid=4194999 \n";
  setenv("KX_AUTO_LOGIN", "admin", 1);
  start({"--db", file.string()});
  const std::string errors = errors_until("[gui] window constructed: ");
  const auto kept = set_aside();
  ASSERT_EQ(kept.size(), 2) << errors;
  EXPECT_EQ(content(kept[0]), damaged);
  EXPECT_EQ(kept[1], kept[0].string() + "-shm");
  EXPECT_NE(errors.find("[Kestrowandelin] Database could not be opened (file is not a database); moved to " +
                        kept[0].string() + " and starting with a fresh database.\n"),
            std::string::npos)
      << errors;
  EXPECT_EQ(content(folder.path() / "Kestrowandelin.exe.running"), "pid=" + std::to_string(program_));
  SQLite::Database fresh(file.string());
  EXPECT_EQ(support::value(fresh, "SELECT COUNT(*) FROM users"), "3");
}

TEST_F(Desktop, StartsAfreshWhereDamagedAccountsWouldLetNobodyIn) {
  const fs::path file = folder.path() / "kestrowandelin.db";
  base::take(db::open_all_stores(file));
  base::take(db::with_store(&db::user_db::UserDb::seed_default_users));
  {
    auto database = folder.database();
    const int page = std::stoi(support::value(database, "SELECT rootpage FROM sqlite_master WHERE name = 'users'"));
    database.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    std::fstream(file, std::ios::in | std::ios::out).seekp((page - 1) * 4096) << std::string(99, 'x');
  }
  fs::create_directory(folder.path() / "Kestrowandelin.exe.running");  // as unreadable as on a damaged disk
  setenv("KX_AUTO_LOGIN", "admin", 1);
  start();
  const std::string errors = errors_until("[gui] window constructed: ");
  EXPECT_EQ(set_aside().size(), 1) << errors;
  // Many people copy the file alone, also after the computer was shut down with the program open.
  EXPECT_EQ(end(), 0);
  EXPECT_FALSE(fs::exists(file.string() + "-wal"));
}

TEST_F(Desktop, EndsWithItsTerminalAsWithItsLastWindow) {
  setenv("KX_AUTO_LOGIN", "admin", 1);
  for (const int signal : {SIGINT, SIGHUP}) {
    start();
    errors_until("[gui] window constructed: ");
    EXPECT_EQ(end(signal), 0);
    EXPECT_FALSE(fs::exists(folder.path() / "kestrowandelin.db-wal"));
  }
  signal(SIGHUP, SIG_IGN);  // as "nohup" does
  start();
  errors_until("[gui] window constructed: ");
  const std::string state = content("/proc/" + std::to_string(program_) + "/status");
  EXPECT_TRUE(std::stoull(state.substr(state.find("SigIgn:") + 7), nullptr, 16) & 1U << (SIGHUP - 1)) << state;
}

TEST_F(Desktop, EndsAtOnceWhereControlCIsPressedAgain) {
  setenv("KX_AUTO_LOGIN", "admin", 1);
  start();
  errors_until("[gui] window constructed: ");
  auto other = folder.database();
  other.exec("BEGIN IMMEDIATE");  // for which the program waits at its end
  int status = 0;
  for (; waitpid(program_, &status, WNOHANG) == 0; usleep(200'000)) kill(program_, SIGINT);
  program_ = 0;
  close(errors_);
  EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGINT);
}

// The next start would begin with an empty practice, and nobody would be told.
TEST_F(Desktop, PutsADamagedFileBackWhereTheDiskHasNoRoomForANewOne) {
  const std::string damaged(5000, 'x');
  std::ofstream(folder.path() / "kestrowandelin.db") << damaged;
  signal(SIGXFSZ, SIG_IGN);
  const rlimit room{50000, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &room);
  const auto [code, errors] = run_without_screen();
  EXPECT_EQ(code, 1);
  EXPECT_TRUE(content(folder.path() / "kestrowandelin.db") == damaged) << errors;
  EXPECT_EQ(set_aside(), std::vector<fs::path>());
}

// What was newest is still in the log, which SQLite would throw away.
TEST_F(Desktop, SetsALogAsideWhoseDatabaseIsGone) {
  std::ofstream(folder.path() / "kestrowandelin.db");
  std::ofstream(folder.path() / "kestrowandelin.db-wal") << "the last week";
  setenv("KX_AUTO_LOGIN", "admin", 1);
  start();
  const std::string errors = errors_until("[gui] window constructed: ");
  const auto kept = set_aside();
  ASSERT_EQ(kept.size(), 2) << errors;
  EXPECT_EQ(content(kept[1]), "the last week");
  // Nor may anything be begun anew where a disk is taken away while people work.
  fs::remove(folder.path() / "kestrowandelin.db");
  EXPECT_EQ(end(), 0);
  EXPECT_FALSE(fs::exists(folder.path() / "kestrowandelin.db"));
}

TEST_F(Desktop, OpensNothingWhereOneOfTheFilesMayNotBeWritten) {
  folder.database().exec("CREATE TABLE work (id INTEGER)");
  for (const char* name : {"kestrowandelin.db", "kestrowandelin.db-wal", "kestrowandelin.db-shm", ""}) {
    const fs::path file = *name ? folder.path() / name : folder.path();
    std::ofstream(file, std::ios::app).flush();
    fs::permissions(file, fs::perms::owner_read | fs::perms::owner_exec);
    const auto [code, errors] = run_without_screen();
    EXPECT_EQ(code, 1);
    EXPECT_TRUE(
        errors.ends_with("[Kestrowandelin] " + file.string() + " ist schreibgeschützt oder gehört jemand anderem.\n"))
        << errors;
    fs::permissions(file, fs::perms::owner_all);
    EXPECT_EQ(set_aside(), std::vector<fs::path>());
  }
}

TEST_F(Desktop, LeavesALockedDatabaseAlone) {
  auto other = folder.database();
  other.exec("CREATE TABLE work (id INTEGER); BEGIN EXCLUSIVE; INSERT INTO work VALUES (1)");
  const auto [code, errors] = run_without_screen();
  EXPECT_EQ(code, 1);
  EXPECT_TRUE(errors.ends_with("[Kestrowandelin] Die Datenbank ist gerade gesperrt (database is locked)\n")) << errors;
  EXPECT_EQ(set_aside(), std::vector<fs::path>());
  other.exec("COMMIT");
  EXPECT_EQ(support::value(other, "SELECT COUNT(*) FROM work"), "1");
}

TEST_F(Desktop, EndsWhereThereIsNoScreen) {
  EXPECT_EQ(run_without_screen(),
            std::pair(1, std::string("[Kestrowandelin] GTK initialisation failed: kein Bildschirm\n")));
}

TEST_F(Desktop, RemovesWhatIsLeftOfTheDemonstration) {
  auto database = folder.database();
  database.exec(
      "CREATE TABLE staff (id INTEGER PRIMARY KEY, email TEXT);"
      "INSERT INTO staff (email) VALUES ('eva@demo.kestrowandelin.example'), ('eva@praxis.example'), (NULL);"
      "CREATE TABLE payers (id INTEGER PRIMARY KEY, ik_number TEXT);"
      "INSERT INTO payers (ik_number) VALUES ('111222333'), ('200200200'), ('104940005')");
  start();
  EXPECT_NE(errors_until("[start_app]")
                .find("[Kestrowandelin] Removed leftover demo data: patients=0 staff=1 payers=2 "
                      "prescriptions=0 care_services=0\n"),
            std::string::npos);
  EXPECT_EQ(support::value(database, "SELECT COUNT(*) FROM staff"), "2");
  EXPECT_EQ(support::value(database, "SELECT group_concat(ik_number) FROM payers"), "104940005");
}
