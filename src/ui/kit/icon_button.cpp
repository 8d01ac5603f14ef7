#include "ui/kit/icon_button.h"

#include "ui/look/icons.h"

namespace ui::kit {

Button& button(const std::string& svg, const std::string& label, sigc::slot<void()> work) {
  Button& made = button(label, std::move(work));
  made.set_child(*icons::icon_label(svg, 16, icon_color, label));
  return made;
}

}  // namespace ui::kit
