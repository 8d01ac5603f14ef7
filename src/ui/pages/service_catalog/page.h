#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::service_catalog {

// What the care service can bill: its service types, their prices, and the point value of the Leistungskomplexe.
kit::Page* create_service_catalog_page(const app_state::AppState& state);

}  // namespace ui::service_catalog
