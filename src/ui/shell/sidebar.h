#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::sidebar {

// The menu: an entry for every page that is switched on and that the user may open.
Gtk::Widget& create_sidebar(const app_state::AppState& state, sigc::slot<void()> log_out);

}  // namespace ui::sidebar
