#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::dashboard {

// The start page: what people begin their day with.
kit::Page* create_dashboard_page(const app_state::AppState& state);

}  // namespace ui::dashboard
