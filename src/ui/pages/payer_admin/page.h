#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::payer_admin {

// The insurers and aid offices that bear the cost of care.
kit::Page* create_payer_admin_page(const app_state::AppState& state);

}  // namespace ui::payer_admin
