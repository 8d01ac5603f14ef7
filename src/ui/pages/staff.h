#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::staff {

// The care workers, with their synchronisation tokens.
kit::Page* create_staff_page(const app_state::AppState& state);

}  // namespace ui::staff
