#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::sidebar_config {

// A switch for every menu entry and for the look.
kit::Page* create_sidebar_config_page(const app_state::AppState& state);

}  // namespace ui::sidebar_config
