#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::login {

// Both make the chosen user the current one, close themselves and then call back.
void show_login(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state,
                sigc::slot<void()> entered);
void show_user_picker(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state,
                      sigc::slot<void()> entered);

}  // namespace ui::login
