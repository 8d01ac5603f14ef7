#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::sync_config {

// Tokens, keys and switches of the synchronisation, and the user's second factor.
kit::Page* create_sync_config_page(const app_state::AppState& state);

}  // namespace ui::sync_config
