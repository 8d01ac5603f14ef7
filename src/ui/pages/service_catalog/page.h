#pragma once

#include <gtkmm.h>

#include "app_state.h"

namespace ui::service_catalog {

// What the care service can bill: its service types, their prices, and the point value of the Leistungskomplexe.
Gtk::Widget* create_service_catalog_page(const app_state::AppState& state);

}  // namespace ui::service_catalog
