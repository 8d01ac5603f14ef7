#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::pinnwand {

// Offers and requests between care providers, and the server that they are shared through.
kit::Page* create_pinnwand_page(const app_state::AppState& state);

}  // namespace ui::pinnwand
