#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::sis_admin {

// The SIS assessments of the global patient.
kit::Page* create_sis_admin_page(const app_state::AppState& state);

}  // namespace ui::sis_admin
