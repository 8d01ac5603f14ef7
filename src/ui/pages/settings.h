#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::settings {

// The care service's own data, and the few things that are set once for an installation.
kit::Page* create_settings_page(const app_state::AppState& state);

}  // namespace ui::settings
