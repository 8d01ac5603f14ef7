#pragma once

#include <functional>
#include <string>
#include <vector>

#include <gtkmm.h>

#include "app_state.h"
#include "ui/shell/sidebar.h"

namespace ui::pages {

// What a page is made from. The window is the parent of its dialogs.
struct Surroundings {
  Gtk::Window& window;
  const app_state::AppState& state;
  const sidebar::SidebarButtons& buttons;
};

struct Page {
  std::string key;    // its name in the main window's stack
  std::string label;  // how the page search calls it
  std::string category;
  std::vector<std::string> synonyms;                             // other words that people look for, in lower case
  std::function<Gtk::Widget*(const Surroundings&)> create = {};  // empty where the page is not built yet
};

// Every page of the main window, in the order in which the page search lists them. The first one is the start page.
const std::vector<Page>& all();

// The page's own widget, or one that says that it is not there yet.
Gtk::Widget* create(const Page& page, const Surroundings& surroundings);

}  // namespace ui::pages
