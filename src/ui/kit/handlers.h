#pragma once

#include <utility>

#include <sigc++/sigc++.h>

namespace ui::kit {

// For pages, tabs and dialogs, whose handlers are their methods.
class Handlers {
 protected:
  // A method as a handler, which ends with its widget. What follows it are its first arguments:
  //   button("Löschen", on(&PayerPage::remove, payer.id))
  template <class Method, class Self, class... Bound>
  auto on(Method Self::*method, Bound... bound) {
    Self& self = static_cast<Self&>(*this);
    return sigc::track_object(
        [&self, method, bound...](auto&&... rest) -> decltype(auto) {
          return (self.*method)(bound..., std::forward<decltype(rest)>(rest)...);
        },
        self);
  }
};

}  // namespace ui::kit
