#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::dienstplan {

// The duty roster, a week at a time.
kit::Page* create_dienstplan_page(const app_state::AppState& state);

}  // namespace ui::dienstplan
