#pragma once

#include "app_state.h"
#include "ui/kit/page.h"

namespace ui::archiving_admin {

// Who is archived until when; writes archives and deletes the expired ones.
kit::Page* create_archiving_page(const app_state::AppState& state);

}  // namespace ui::archiving_admin
