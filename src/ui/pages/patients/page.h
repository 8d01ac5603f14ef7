#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::patients {

// Everybody who is cared for, with their master data.
kit::Page* create_patients_page(const app_state::AppState& state);

}  // namespace ui::patients
