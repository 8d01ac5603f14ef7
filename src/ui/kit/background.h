#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include <gtkmm.h>

#include "base/result.h"

// Work that may take long, as every request over the network does, beside the main loop.
namespace ui::background {

namespace detail {
void start(std::function<void()> work, sigc::slot<void()> finish);
}

// Does the work on a thread of its own and hands its Result to `then`, in the main loop. The work may not touch widgets
// or the AppState. `then` belongs to a page or window, the owner: if that was closed meanwhile, nothing is called.
template <class Work, class Then>
void run(Gtk::Widget& owner, Work work, Then then) {
  using Outcome = std::invoke_result_t<Work&>;
  const auto outcome = std::make_shared<std::optional<Outcome>>();
  const auto finish = [&owner, outcome, then = std::move(then)]() mutable {
    // A closed window is destroyed a moment later.
    const auto* window = dynamic_cast<Gtk::Window*>(owner.get_root());
    if (!window || window->get_visible()) then(std::move(**outcome));
  };
  detail::start(
      [outcome, work = std::move(work)]() mutable {
        try {
          outcome->emplace(work());
        } catch (const std::exception& thrown) {
          outcome->emplace(base::fail(thrown.what()));
        }
      },
      sigc::track_object(finish, owner));
}

// For the end of the program: gives up what waits for a network, and lets everything else come to its end.
void end();

}  // namespace ui::background
