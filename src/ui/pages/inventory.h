#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::inventory {

// The service's equipment, with what is missing first.
kit::Page* create_inventory_page(const app_state::AppState& state);

}  // namespace ui::inventory
