#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::news {

// What this version brings, readable without a network.
kit::Page* create_news_page(const app_state::AppState& state);

// Whether the program runs inside a Flatpak sandbox: only there do its news concern the user.
bool running_in_flatpak();

}  // namespace ui::news
