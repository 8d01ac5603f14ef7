#pragma once

#include "app_state.h"
#include "ui/kit/standing.h"

namespace ui::validity {

// Whether the main window may go on: somebody may have deactivated its account, changed the account's roles, or
// restored a backup. Otherwise it says so and leads to `log_out`, before which all windows are closed.
bool check(const app_state::AppState& state, standing::Step step, const sigc::slot<void()>& log_out);

}  // namespace ui::validity
