#include "desktop.h"

#include <fstream>

#include <gtest/gtest.h>

#include "support/screen.h"

using support::Screen;

TEST(FirstWindow, SaysWhereADamagedDatabaseWasPut) {
  const support::DataFolder folder;
  data_dir::init();
  unsetenv("KX_AUTO_LOGIN");
  std::ofstream(data_dir::db_path()) << std::string(5000, 'x');

  // The program has a main loop of its own, and ends with its last window.
  Glib::init();
  bool read = false;
  Glib::signal_timeout().connect(
      [&] {
        if (Screen::windows().empty()) return true;
        EXPECT_TRUE(Screen::until([] { return Screen::shows("Die Datenbank war beschädigt."); }));
        std::string kept;
        for (const auto& file : std::filesystem::directory_iterator(folder.path()))
          if (file.path().extension().string().starts_with(".corrupt-")) kept = file.path();
        read = !kept.empty() && Screen::shows(kept);
        Screen::click("OK");
        EXPECT_TRUE(Screen::shows("Bitte wählen Sie einen Benutzer"));
        Gio::Application::get_default()->activate();  // as a click on a notice does
        EXPECT_EQ(Screen::windows().size(), 1u);
        for (Gtk::Window* window : Screen::windows()) window->close();
        return false;
      },
      10);
  std::string name = "kestrowandelin";
  char* arguments[] = {name.data(), nullptr};
  EXPECT_EQ(desktop::run(1, arguments), 0);
  EXPECT_TRUE(read);
}
