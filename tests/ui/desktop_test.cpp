#include "desktop.h"

#include <fstream>

#include <gtest/gtest.h>

#include "support/screen.h"

using support::Screen;

namespace {

// The program has a main loop of its own, and ends with its last window.
int run(const std::function<bool()>& use) {
  Glib::init();
  Glib::signal_timeout().connect(
      [&] {
        if (Screen::windows().empty() || !use()) return true;
        for (Gtk::Window* window : Screen::windows()) window->close();
        return false;
      },
      10);
  std::string name = "kestrowandelin";
  char* arguments[] = {name.data(), nullptr};
  return desktop::run(1, arguments);
}

}  // namespace

TEST(FirstWindow, SaysWhereADamagedDatabaseWasPut) {
  const support::DataFolder folder;
  data_dir::init();
  unsetenv("KX_AUTO_LOGIN");
  std::ofstream(data_dir::db_path()) << std::string(5000, 'x');

  bool read = false;
  EXPECT_EQ(run([&] {
              EXPECT_TRUE(Screen::until([] { return Screen::shows("Die Datenbank war beschädigt."); }));
              std::string kept;
              for (const auto& file : std::filesystem::directory_iterator(folder.path()))
                if (file.path().extension().string().starts_with(".corrupt-")) kept = file.path();
              read = !kept.empty() && Screen::shows(kept);
              Screen::click("OK");
              EXPECT_TRUE(Screen::shows("Bitte wählen Sie einen Benutzer"));
              Gio::Application::get_default()->activate();  // as a click on a notice does
              EXPECT_EQ(Screen::windows().size(), 1u);
              return true;
            }),
            0);
  EXPECT_TRUE(read);
}

TEST(MainWindow, OutlivesWhatEscapesAHandler) {
  const support::DataFolder folder;
  data_dir::init();
  setenv("KX_AUTO_LOGIN", "admin", 1);
  EXPECT_EQ(run([&] {
              if (!Screen::shows("Abmelden")) return false;
              Glib::signal_idle().connect_once([] { throw std::runtime_error("kaputt"); });
              EXPECT_TRUE(Screen::until([] { return Screen::shows("Es meldet: kaputt"); }));
              return true;
            }),
            0);
}

// Whoever copies the database alone would else lose what is newest.
TEST(LastWindow, LeavesNothingInTheLog) {
  const support::DataFolder folder;
  data_dir::init();
  setenv("KX_AUTO_LOGIN", "admin", 1);
  const std::filesystem::path log = data_dir::db_path().string() + "-wal";
  std::optional<SQLite::Database> other;  // another program on the same data, so that SQLite leaves the log alone
  EXPECT_EQ(run([&] {
              if (!Screen::shows("Abmelden")) return false;
              support::value(other.emplace(folder.database()), "SELECT count(*) FROM users");
              EXPECT_GT(file_size(log), 0u);
              return true;
            }),
            0);
  EXPECT_EQ(file_size(log), 0u);
}
