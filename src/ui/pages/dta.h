#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::dta {

kit::Page* create_dta_page(const app_state::AppState& state);

}  // namespace ui::dta
