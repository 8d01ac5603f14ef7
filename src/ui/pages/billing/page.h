#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::billing {

// The invoices of a month, category by category.
kit::Page* create_billing_page(const app_state::AppState& state);

}  // namespace ui::billing
