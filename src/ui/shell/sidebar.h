#pragma once

#include <map>
#include <string>

#include <gtkmm.h>

#include "app_state.h"

namespace ui::sidebar {

// The sidebar's entries, for everybody who shows or hides some of them. They live as long as their main window.
struct SidebarButtons {
  std::map<std::string, Gtk::Button*> entries;  // by menu key, "sidebar_config" among them
  Gtk::Button* logout = nullptr;

  // Shows an entry whose switch is on, unless the logged-in user may not open its page or the page has no use here.
  void show(const std::string& menu_key, bool switched_on, const app_state::AppState& state) const;
};

struct Sidebar {
  Gtk::Widget* widget;
  SidebarButtons buttons;
};

Sidebar create_sidebar(const app_state::AppState& state);

}  // namespace ui::sidebar
