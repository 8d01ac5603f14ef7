#pragma once

#include <string>

#include "ui/kit/layout.h"

namespace ui::kit {

// Of an icon that only goes with a text. It becomes as much darker as the light look needs.
inline constexpr char icon_color[] = "#e0e0e0";

// A button with an icon before its label.
Button& button(const std::string& svg, const std::string& label, sigc::slot<void()> work);

}  // namespace ui::kit
