#pragma once

#include <string>

#include <gtkmm.h>

#include "base/text.h"

namespace ui::desktop_notice {

// Some desktops read a notice as markup, and others show it as it is. Where one would swallow "<180 nichts, >", this
// reads the same on all.
inline Glib::RefPtr<Gio::Notification> create(const std::string& title, const std::string& body) {
  const auto readable = [](const std::string& text) {
    return base::text::replace_all(base::text::valid(text), "<", "‹");
  };
  const auto notice = Gio::Notification::create(readable(title));
  notice->set_body(readable(body));
  return notice;
}

}  // namespace ui::desktop_notice
