#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::documentation {

// Where staff record the services that they performed for a patient. Invoices are made of these.
Gtk::Widget* create_documentation_page(const app_state::AppState& state);

}  // namespace ui::documentation
