#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::beratungsbesuch {

// What a consultation visit earns in each federal state, and until when it may be held by video.
kit::Page* create_beratungsbesuch_page(const app_state::AppState& state);

}  // namespace ui::beratungsbesuch
