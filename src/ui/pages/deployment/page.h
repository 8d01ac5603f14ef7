#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::deployment {

// Every planned visit, day by day.
kit::Page* create_deployment_page(const app_state::AppState& state);
// Shows the page with today at the top, wherever somebody left it.
void open_today(const app_state::AppState& state);

}  // namespace ui::deployment
