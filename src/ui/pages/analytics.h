#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::analytics {

// The service's key figures, its invoices by status, and what happened last.
kit::Page* create_analytics_page(const app_state::AppState& state);

}  // namespace ui::analytics
