#pragma once

#include <string>
#include <vector>

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::pages {

struct Page {
  std::string key;  // its name in the main window's stack
  kit::Page* (*create)(const app_state::AppState&);
  std::string label;  // how the page search calls it
  std::string category;
  std::vector<std::string> synonyms = {};  // other words that people look for, in lower case
};

// Every page of the main window, in the order in which the page search lists them. The first one is the start page.
const std::vector<Page>& all();

// The stack of them all, which the state then navigates. A page is made when it first comes to the front.
Gtk::Stack& create_stack(const app_state::AppState& state);

}  // namespace ui::pages
