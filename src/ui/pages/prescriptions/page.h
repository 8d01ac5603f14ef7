#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::prescriptions {

// The register of all patients' prescriptions.
kit::Page* create_prescriptions_page(const app_state::AppState& state);

}  // namespace ui::prescriptions
