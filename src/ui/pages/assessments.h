#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

// Care levels and quality: three pages that tell people which work this version leaves to them.

namespace ui::pflegegradantrag {
kit::Page* create_pflegegradantrag_page(const app_state::AppState& state);
}

namespace ui::mdk_vorbereitung {
kit::Page* create_mdk_vorbereitung_page(const app_state::AppState& state);
}

namespace ui::quality_management {
kit::Page* create_quality_management_page(const app_state::AppState& state);
}
