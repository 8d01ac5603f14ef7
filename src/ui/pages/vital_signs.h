#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::vital_signs {

// Takes a patient's vital signs, says at once what is out of range, and shows the earlier ones.
kit::Page* create_vital_signs_page(const app_state::AppState& state);

}  // namespace ui::vital_signs
