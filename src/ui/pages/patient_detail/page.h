#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::patient_detail {

// The record of the global patient, on eight tabs.
kit::Page* create_patient_detail_page(const app_state::AppState& state);

}  // namespace ui::patient_detail
