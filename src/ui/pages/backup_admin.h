#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::backup_admin {

// Backups by hand and by the clock, and the way back to one.
kit::Page* create_backup_page(const app_state::AppState& state);

}  // namespace ui::backup_admin
