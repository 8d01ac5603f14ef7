#pragma once

#include <gtkmm.h>

#include "app_state.h"
#include "ui/shell/sidebar.h"

namespace ui::dashboard {

// The start page: what people begin their day with.
Gtk::Widget* create_dashboard_page(const app_state::AppState& state, const sidebar::SidebarButtons& buttons);

}  // namespace ui::dashboard
