#pragma once

#include <optional>
#include <string>

#include "models/user.h"
#include "ui/kit/page.h"
#include "ui/look/icons.h"

// The parts of the page that stand on their own.
namespace ui::sync_config {

kit::View& key_rotation(const models::user::User& administrator);
kit::View& twofa_panel(const std::optional<models::user::User>& user);

inline const std::string phone =
    icons::svg(R"(<rect x="6" y="2" width="12" height="20" rx="2" fill="none" stroke="currentColor" stroke-width="2"/>)"
               R"(<circle cx="12" cy="18" r="1.3" fill="currentColor"/>)");
inline const std::string circular_arrow =
    icons::svg(R"(<path d="M19 15a8 8 0 1 1-1-9" fill="none" stroke="currentColor" stroke-width="2.4"/>)"
               R"(<path d="M22 2v9h-9z" fill="currentColor"/>)");

}  // namespace ui::sync_config
