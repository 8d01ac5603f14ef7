#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::tasks {

// What is to be done, the most urgent first.
kit::Page* create_tasks_page(const app_state::AppState& state);

}  // namespace ui::tasks
