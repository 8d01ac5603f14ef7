#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::user_admin {

// The accounts, with their roles, passwords and tokens.
kit::Page* create_user_admin_page(const app_state::AppState& state);

}  // namespace ui::user_admin
