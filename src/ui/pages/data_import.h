#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::data_import {

// Takes patients, staff and payers from an export.
kit::Page* create_data_import_page(const app_state::AppState& state);

}  // namespace ui::data_import
