#include "ui/shared/token_cell.h"

#include "ui/look/drawings.h"

namespace ui::token_cell {

TokenButtons::TokenButtons(const sigc::slot<void()>& show_token, const sigc::slot<void()>& print_token, bool has_token)
    : make_(kit::icon_button(drawings::cross, "Token generieren & QR-Code", show_token)),
      show_(kit::icon_button(drawings::tick, "QR-Code anzeigen", show_token)),
      print_(kit::icon_button(drawings::printer, "Token drucken", print_token)) {
  append(kit::row({make_, show_, print_}, kit::Gap::tight));
  show_whether(has_token);
}

void TokenButtons::show_whether(bool has_token) {
  make_.set_visible(!has_token);
  show_.set_visible(has_token);
  print_.set_visible(has_token);
}

}  // namespace ui::token_cell
