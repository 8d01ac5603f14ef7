#pragma once

#include <string>
#include <vector>

#include <gtkmm.h>

#include "app_state.h"
#include "ui/shell/sidebar.h"

namespace ui::sidebar_config {

// Switches exactly these menu entries on, remembers that, and names the profile they make up on its buttons.
void apply_sidebar_profile(const std::vector<std::string>& keys, const sidebar::SidebarButtons& buttons,
                           const app_state::AppState& state);

// The page with a switch for every menu entry and for the look.
Gtk::Widget* create_sidebar_config_page(const app_state::AppState& state, const sidebar::SidebarButtons& buttons);

}  // namespace ui::sidebar_config
