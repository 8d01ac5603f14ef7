#include "ui/pages/sidebar_config.h"

#include <gtest/gtest.h>

#include "support/screen.h"
#include "ui/shell/app_window.h"

using namespace ui;

namespace {

Gtk::Switch& switched(const std::string& caption) {
  for (auto* label : support::Screen::all<Gtk::Label>())
    if (label->get_text().raw() == caption)
      if (auto* found = dynamic_cast<Gtk::Switch*>(label->get_mnemonic_widget())) return *found;
  throw std::runtime_error("no switch \"" + caption + "\"");
}

// An administrator's main window with the menu management in front.
struct MenuManagement : support::Screen {
  MenuManagement() {
    log_in("admin");
    app_window::build_ui(app, state);
    state.navigate("sidebar_config");
    until([&] { return !shows("Technischer Support:"); });  // the dashboard slides away
  }

  std::string stored(const std::string& menu_key) {
    auto database = folder.database();
    return support::value(database, "SELECT value FROM app_config WHERE key = 'sidebar_visible_" + menu_key + "'");
  }
};

}  // namespace

TEST(MenuManagement, SwitchesEntriesOffAndOn) {
  MenuManagement screen;
  const auto offered = [&] { return screen.shows("Patienten/Kunden"); };  // as the sidebar calls it
  EXPECT_TRUE(offered());
  switched("Patienten / Kunden").set_active(false);
  EXPECT_FALSE(offered());
  EXPECT_EQ(screen.stored("patients"), "false");
  EXPECT_EQ(screen.stored("patient_detail"), "true");
  switched("Patienten / Kunden").set_active(true);
  EXPECT_TRUE(offered());
}

TEST(MenuManagement, TakesBackASwitchThatCannotBeStored) {
  MenuManagement screen;
  screen.folder.database().exec(
      "CREATE TRIGGER full BEFORE INSERT ON app_config BEGIN SELECT RAISE(ABORT, 'voll'); END");
  screen.click("Patienten / Kunden");
  EXPECT_TRUE(screen.shows("Nicht gespeichert: voll"));
  EXPECT_TRUE(switched("Patienten / Kunden").get_active());
  EXPECT_TRUE(screen.shows("Patienten/Kunden"));
}

TEST(MenuManagement, ShowsWhatAProfileChanged) {
  MenuManagement screen;
  screen.click("Ansichtsprofil");
  screen.click("Buchhaltung");
  EXPECT_EQ(screen.stored("payer_admin"), "true");
  EXPECT_EQ(screen.stored("approvals"), "false");
  EXPECT_TRUE(screen.shows("Profil: Buchhaltung"));
  EXPECT_TRUE(switched("Kostenträger").get_active());
  EXPECT_FALSE(switched("Dienstplan").get_active());
}

TEST(MenuManagement, ChangesTheLook) {
  MenuManagement screen;
  Gtk::Switch& dark = switched("Wandelin-Design (dunkles Theme)");
  EXPECT_TRUE(dark.get_active());
  auto database = screen.folder.database();
  const auto stored = [&] { return support::value(database, "SELECT value FROM app_settings WHERE key = 'ui_theme'"); };
  EXPECT_EQ(stored(), "NULL");
  dark.set_active(false);
  EXPECT_EQ(stored(), "light");
}

TEST(MenuManagement, HasSwitchesOnlyForWhatTheUserMaySee) {
  support::Screen screen;
  screen.log_in("gast");
  Gtk::Window window;
  window.set_child(*sidebar_config::create_sidebar_config_page(screen.state));
  window.present();
  EXPECT_TRUE(screen.shows("▲ System"));
  EXPECT_NO_THROW(switched("Kalender"));
  EXPECT_THROW(switched("Benutzerverwaltung"), std::runtime_error);
}
