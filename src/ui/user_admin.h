#pragma once

#include <cstdint>

#include <gtkmm.h>

#include "app_state.h"

namespace ui::user_admin {

// The local accounts: everybody who may see the page creates some, administrators change and delete them.
Gtk::Widget* create_user_admin_page(const app_state::AppState& state);

// Both return once the dialog is open. `changed` runs after every change that was stored.
void show_user_create_dialog(const app_state::AppState& state, sigc::slot<void()> changed);
void show_user_edit_dialog(const app_state::AppState& state, std::int64_t user_id, sigc::slot<void()> changed);

}  // namespace ui::user_admin
