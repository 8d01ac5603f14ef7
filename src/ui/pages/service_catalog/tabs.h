#pragma once

#include "ui/kit/page.h"

namespace ui::service_catalog {

kit::View& create_service_types_tab();
kit::View& create_prices_tab();
kit::View& create_lk_tab();

// Of whatever decides about prices and has no dates of its own: "Er gilt für …".
inline constexpr char holds_from_now_on[] =
    "gilt für jede Rechnung, die ab jetzt erstellt wird, auch für frühere Monate.";

}  // namespace ui::service_catalog
