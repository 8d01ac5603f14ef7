#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <fstream>

#include <fmt/format.h>
#include <glib.h>
#include <gtest/gtest.h>

#include "platform_utils.h"
#include "support/data_folder.h"
#include "support/shell.h"
#include "support/stand_in.h"

// The command line and the data folder, on the program itself.
namespace {

using support::Outcome;

// The output is standard output and standard error.
Outcome run(const std::string& arguments, const std::string& environment = "") {
  return support::shell(environment + " '" + support::program() + "' " + arguments + " 2>&1");
}

class Start : public testing::Test {
 protected:
  support::DataFolder folder;
  const std::string root = folder.path().string();
};

}  // namespace

TEST_F(Start, EndsBeforeAnythingHappensWhenDbLacksItsPath) {
  const Outcome outcome = run("--db", "KESTROWANDELIN_DATA_ROOT=" + root + "/new");
  EXPECT_EQ(outcome.code, 2);
  EXPECT_EQ(outcome.output, "Kestrowandelin: --db erwartet einen Pfad.\n");
  EXPECT_EQ(run("--db ''").code, 2);
  EXPECT_EQ(run("--db=").code, 2);
  EXPECT_FALSE(std::filesystem::exists(root + "/new"));
}

TEST_F(Start, Subcommands) {
  const Outcome removed = run("remove-demo");
  EXPECT_EQ(removed.code, 0);
  EXPECT_EQ(removed.output,
            "Kestrowandelin – Demo-Daten entfernen\n"
            "=========================================\n"
            "  Patienten:        0 entfernt\n"
            "  Mitarbeiter:      0 entfernt\n"
            "  Kostenträger:     0 entfernt\n"
            "  Verordnungen:     0 entfernt\n"
            "  Pflegeleistungen: 0 entfernt\n"
            "\n"
            "✅ Demo-Daten entfernt.\n");
  const Outcome seed = run("seed --db x.db");
  EXPECT_EQ(seed.code, 2);
  EXPECT_EQ(seed.output,
            "The 'seed' subcommand is only available in builds with the `demo-data` feature (developer builds).\n");
  EXPECT_EQ(run("--db x.db tp5 muster").code, 0);
  EXPECT_EQ(run("--db --db=x.db seed").output, seed.output) << "a path may look like an option";
  EXPECT_EQ(run("seed 2>/dev/full #").code, 2) << "where nobody can write to standard error";
}

TEST(Messages, OfLibrariesAreSeenAndNoneWaitsForAReader) {
  std::array<int, 2> ends;
  ASSERT_EQ(pipe(ends.data()), 0);
  const int size = fcntl(ends[1], F_SETPIPE_SZ, 4096);
  dup2(ends[1], STDERR_FILENO);
  platform_utils::drop_unwritable_messages();
  g_warning("Achtung");
  for (int written = 0; written < 2 * size; written += 1000) fmt::print(stderr, "{:1000}", "");
  std::string text(size, ' ');
  text.resize(read(ends[0], text.data(), text.size()));
  EXPECT_NE(text.find("WARNING **"), std::string::npos) << text;
  EXPECT_NE(text.find("Achtung\n"), std::string::npos);
}

TEST_F(Start, FindsItsDataFolder) {
  struct Case {
    const char* environment;
    const char* folder;  // below the root, "" where nothing new may appear
  };
  const Case cases[] = {
      {"HOME=$R/home", "home/.local/share/Kestrowandelin"},
      {"HOME=$R/home XDG_DATA_HOME=$R/xdg", "xdg/Kestrowandelin"},
      {"HOME=$R/home LOCALAPPDATA=$R/local", "local/Kestrowandelin"},
      {"USERPROFILE=$R/profile", "profile/AppData/Local/Kestrowandelin"},
      {"KESTTROWANDELIN_DB=$R/twin/some.db", "twin"},
      {"KESTROWANDELIN_DATA_ROOT=relative KESTTROWANDELIN_DATA_ROOT=$R/twin2 HOME=$R/home2",
       "home2/.local/share/Kestrowandelin"},
      {"A=1", "kestrowandelin"},
  };
  for (const Case& expected : cases) {
    const Outcome outcome = run("remove-demo", "R=" + root + "; cd $R; env -i " + expected.environment);
    EXPECT_EQ(outcome.code, 0) << outcome.output;
    // Nobody else on the computer may read it.
    EXPECT_EQ(std::filesystem::status(folder.path() / expected.folder).permissions(), std::filesystem::perms::owner_all)
        << expected.environment;
  }
}

TEST_F(Start, NamesAFolderThatCannotBeMade) {
  std::ofstream(root + "/file") << "in the way";
  const Outcome outcome = run("remove-demo", "KESTROWANDELIN_DATA_ROOT=" + root + "/file/data");
  EXPECT_EQ(outcome.code, 1);
  EXPECT_TRUE(outcome.output.starts_with("[Kestrowandelin] Konnte den Datenordner nicht anlegen:\n  " + root +
                                         "/file/data\n  Fehler: "))
      << outcome.output;
}

TEST_F(Start, StoresFollowTheNamedDatabase) {
  setenv("KESTROWANDELIN_DB", (root + "/praxis.db").c_str(), 1);
  EXPECT_EQ(data_dir::db_path(), root + "/praxis.db");
  data_dir::set_db_file_override(root + "/first.db");
  data_dir::set_db_file_override(root + "/second.db");
  EXPECT_EQ(data_dir::db_path(), root + "/first.db");
  EXPECT_EQ(data_dir::init(), root);
  EXPECT_EQ(std::filesystem::current_path(), root);
}

TEST_F(Start, OpensFilesThroughTheDesktopWithoutWaiting) {
  support::stand_in(root + "/xdg-open", "sleep 0.2\nprintf %s \"$1\" > \"" + root + "/opened\"");
  const std::string file = root + "/Rechnung & Co; rm $(x).pdf";
  ASSERT_TRUE(platform_utils::open_in_system_app(file));
  EXPECT_FALSE(std::filesystem::exists(root + "/opened"));
  for (int tries = 0; tries < 50 && !std::filesystem::exists(root + "/opened"); ++tries) usleep(100'000);
  usleep(50'000);
  std::string opened;
  std::getline(std::ifstream(root + "/opened"), opened);
  EXPECT_EQ(opened, file);

  setenv("PATH", root.c_str(), 1);
  std::filesystem::remove(root + "/xdg-open");
  EXPECT_FALSE(platform_utils::open_in_system_app(file));
}
