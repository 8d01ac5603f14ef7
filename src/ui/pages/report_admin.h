#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::report_admin {

// The management reports, and the care reports that people write.
kit::Page* create_report_admin_page(const app_state::AppState& state);

}  // namespace ui::report_admin
