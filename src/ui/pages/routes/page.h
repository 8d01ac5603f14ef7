#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::route_optimization {

// How good each member's tour is, and where it leads.
kit::Page* create_route_page(const app_state::AppState& state);

}  // namespace ui::route_optimization
