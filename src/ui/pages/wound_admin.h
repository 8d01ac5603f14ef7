#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::wound_admin {

// A patient's wounds, measurement by measurement.
kit::Page* create_wound_admin_page(const app_state::AppState& state);

}  // namespace ui::wound_admin
