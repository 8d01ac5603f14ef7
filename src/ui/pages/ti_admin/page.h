#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::ti_admin {

// The telematics infrastructure: insurance data, sick notes and prescriptions, KIM mail, and the patient record.
kit::Page* create_ti_page(const app_state::AppState& state);

}  // namespace ui::ti_admin
