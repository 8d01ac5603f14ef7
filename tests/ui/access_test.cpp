#include <set>

#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "support/patients.h"
#include "support/screen.h"
#include "support/timers.h"
#include "ui/shell/app_window.h"
#include "ui/shell/pages.h"

using support::Screen;
using Pages = std::set<std::string>;

namespace {

Pages all_but(const Pages& refused) {
  Pages pages;
  for (const ui::pages::Page& page : ui::pages::all())
    if (!refused.contains(page.key)) pages.insert(page.key);
  return pages;
}

struct Access : testing::Test {
  Access() {
    unsetenv("KX_AUTO_LOGIN");
    setenv("KX_FAKE_FLATPAK", "1", 1);
    base::take(db::open_all_stores());
    base::take(db::with_store(&db::patient_db::PatientDb::insert, support::patient("Verschwiegen")));
    ui::app_window::start_app(screen.app, screen.state);
  }

  void log_in(const std::string& account) {
    screen.click(account);
    ASSERT_TRUE(screen.until([&] { return screen.shows("Abmelden"); }));
    screen.state.get_window()->set_default_size(1280, 800);
  }
  static Gtk::Stack& stack() { return *Screen::all<Gtk::Stack>().front(); }

  // Where the buttons of the sidebar and of the start page lead, the hidden ones too.
  Pages reached_by_buttons() {
    Pages reached;
    Gtk::Stack& pages = stack();
    std::vector<Gtk::Button*> buttons;
    const std::function<void(Gtk::Widget&)> collect = [&](Gtk::Widget& widget) {
      if (auto* button = dynamic_cast<Gtk::Button*>(&widget)) return buttons.push_back(button);
      for (Gtk::Widget* child = widget.get_first_child(); child; child = child->get_next_sibling()) collect(*child);
    };
    collect(*screen.state.get_window()->get_child());
    for (Gtk::Button* button : buttons) {
      if (button->get_tooltip_text() == "Abmelden" || dynamic_cast<Gtk::Popover*>(button->get_last_child())) continue;
      screen.state.navigate("dashboard");
      reached.insert(pages.get_visible_child_name());
      g_signal_emit_by_name(button->gobj(), "clicked");
      reached.insert(pages.get_visible_child_name());
      EXPECT_FALSE(button->get_visible() && pages.get_visible_child_name() == "dashboard") << "one leads nowhere";
    }
    return reached;
  }

  Pages found_by_search() {
    Pages found;
    screen.click("Seite suchen …");
    for (const char* letter : {"n", "t"}) {  // each category has one of them
      screen.type("Seitenname eingeben …", letter);
      for (const Gtk::Label* label : screen.all<Gtk::Label>())
        for (const ui::pages::Page& page : ui::pages::all())
          if (label->get_text().raw() == page.label + "  " + page.category) found.insert(page.key);
    }
    screen.click("Seite suchen …");
    return found;
  }

  Screen screen;
};

}  // namespace

TEST_F(Access, EndsForEachRoleAtItsOwnPagesWhateverTheAdministratorLeftOpen) {
  const struct {
    const char* account;
    Pages allowed;
    bool sees_patients;
  } roles[] = {{"Gast  (gast)", {"dashboard", "pinnwand", "calendar", "dienstplan", "beratungsbesuch"}, false},
               {"Benutzer  (user)",
                all_but({"ti", "backup", "settings", "archiving", "user_admin", "data_export", "data_import",
                         "sync_config", "sidebar_config", "quality_management"}),
                true}};
  for (const auto& [account, allowed, sees_patients] : roles) {
    SCOPED_TRACE(account);
    log_in("Administrator  (admin)");
    screen.state.set_current_patient_id(1);
    screen.open("backup");
    screen.click("Backup erstellen");
    screen.click("Abmelden");

    screen.state.set_startup_profile("all");
    log_in(account);
    screen.finish_work();
    EXPECT_EQ(stack().get_visible_child_name(), "dashboard");
    EXPECT_FALSE(screen.shows("Verschwiegen")) << "whom the colleague before had chosen";
    screen.state.set_current_patient_id(1);
    screen.settle();
    EXPECT_EQ(screen.shows("Verschwiegen"), sees_patients);
    const auto& window = dynamic_cast<Gtk::ApplicationWindow&>(*screen.state.get_window());
    EXPECT_EQ(window.list_actions(),
              sees_patients ? std::vector<Glib::ustring>{"check-medication"} : std::vector<Glib::ustring>())
        << "every program on the desktop can use these, and the notices of due medicines name the patients";
    EXPECT_EQ(support::let_pass(std::chrono::minutes(5)), sees_patients) << "nor does a guest hear of the website";
    gboolean taken = false;  // Control+Shift+I
    g_signal_emit_by_name(screen.state.get_window()->gobj(), "enable-debugging", false, &taken);
    screen.settle();
    EXPECT_EQ(Gtk::Window::get_toplevels()->get_n_items(), 1) << "GTK's inspector could turn to any page";

    EXPECT_EQ(found_by_search(), allowed);
    EXPECT_EQ(reached_by_buttons(), allowed);
    for (const std::string& refused : all_but(allowed)) {
      screen.state.navigate(refused);
      EXPECT_NE(stack().get_visible_child_name().raw(), refused);
    }
    screen.click("Abmelden");
  }
}
