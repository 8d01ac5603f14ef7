#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::patients {

// The list of all patients: to find one, to enter, change and delete them, and to hand out their synchronisation token.
Gtk::Widget* create_patients_page(Gtk::Window& parent_window, const app_state::AppState& state);

}  // namespace ui::patients
