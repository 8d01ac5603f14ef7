#pragma once

#include <utility>

#include "ui/kit/background.h"

namespace ui::background {

// For a list that is read beside the window, and may be asked for again meanwhile: a slow earlier reading must not
// replace a later one. It is a member of the owner.
class Latest {
 public:
  template <class Work, class Then>
  void run(Gtk::Widget& owner, Work work, Then then) {
    background::run(owner, std::move(work), [this, number = ++begun_, then = std::move(then)](auto outcome) mutable {
      if (number == begun_) then(std::move(outcome));
    });
  }

 private:
  unsigned begun_ = 0;
};

}  // namespace ui::background
