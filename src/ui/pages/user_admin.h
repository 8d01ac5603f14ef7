#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::user_admin {

// The local accounts: everybody who may see the page creates some, administrators change and delete them.
Gtk::Widget* create_user_admin_page(const app_state::AppState& state);

}  // namespace ui::user_admin
