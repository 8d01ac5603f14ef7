#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::budget_monitor {

// What is left of each patient's budgets, and the alerts about those that run out.
kit::Page* create_budget_monitor_page(const app_state::AppState& state);

}  // namespace ui::budget_monitor
