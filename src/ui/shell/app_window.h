#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::app_window {

// Decides how a user begins: with the password login, the user picker, or straight in the main window.
void start_app(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state);

// Opens the main window with all its pages. Each login has its own.
void build_ui(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state);

}  // namespace ui::app_window
