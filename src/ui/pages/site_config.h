#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::site_config {

// The connection to the member website, its matches and its reminders.
kit::Page* create_site_config_page(const app_state::AppState& state);

}  // namespace ui::site_config
