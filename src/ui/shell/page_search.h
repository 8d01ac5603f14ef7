#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::page_search {

// Makes a click on the button, or Control+F anywhere in its window, open a search over all pages that the user may see.
void attach(Gtk::Button& button, const app_state::AppState& state);

}  // namespace ui::page_search
