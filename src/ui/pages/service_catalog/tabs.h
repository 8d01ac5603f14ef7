#pragma once

#include "ui/kit/page.h"

namespace ui::service_catalog {

kit::View& create_service_types_tab();
kit::View& create_prices_tab();
kit::View& create_lk_tab();

}  // namespace ui::service_catalog
