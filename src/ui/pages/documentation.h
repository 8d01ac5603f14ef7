#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::documentation {

// The services that were performed for a patient.
kit::Page* create_documentation_page(const app_state::AppState& state);

}  // namespace ui::documentation
