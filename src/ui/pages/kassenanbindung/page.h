#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::kassenanbindung {

kit::Page* create_kassenanbindung_page(const app_state::AppState& state);

}  // namespace ui::kassenanbindung
