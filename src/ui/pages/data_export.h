#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::data_export {

// Writes the chosen kinds of records as JSON or CSV.
kit::Page* create_data_export_page(const app_state::AppState& state);

}  // namespace ui::data_export
