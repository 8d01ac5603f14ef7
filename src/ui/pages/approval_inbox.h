#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::approval_inbox {

// Proposed changes: approve or reject them, and apply the approved ones.
kit::Page* create_approval_inbox_page(const app_state::AppState& state);

}  // namespace ui::approval_inbox
