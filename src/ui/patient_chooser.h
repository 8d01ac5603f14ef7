#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::patient_chooser {

// Makes a click on the button open a list in which a person finds and chooses the global patient, or clears it.
void attach(Gtk::Button& button, const app_state::AppState& state);

}  // namespace ui::patient_chooser
