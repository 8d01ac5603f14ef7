#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::patient_chooser {

// The button on a page that names the global patient and opens the chooser.
Gtk::Button& global_patient_button(const app_state::AppState& state);

// Makes a click on the button open a list in which a person finds and chooses the global patient, or clears it. Hides
// the button from users who may not see the patients.
void attach(Gtk::Button& button, const app_state::AppState& state);

}  // namespace ui::patient_chooser
