#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::calendar_view {

// A month of visits and confirmations.
kit::Page* create_calendar_page(const app_state::AppState& state);

}  // namespace ui::calendar_view
