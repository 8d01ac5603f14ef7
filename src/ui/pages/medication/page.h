#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::medication {

// A patient's medication plan, and what has been given today.
kit::Page* create_medication_page(const app_state::AppState& state);

}  // namespace ui::medication
