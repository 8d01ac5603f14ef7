#pragma once

#include <cstddef>
#include <functional>
#include <stop_token>

namespace base {

// How a long job tells how far it is, and learns that nobody waits for it any more. Where nobody watches, it is `{}`.
struct Progress {
  std::function<void(std::size_t done, std::size_t total)> listener;
  std::stop_token stop;

  // Cheap enough to be called for every row.
  void report(std::size_t done, std::size_t total) const {
    if (listener) listener(done, total);
  }
  // The job's window has gone, or the program ends: stop at the next point where everything is whole.
  bool stopped() const { return stop.stop_requested(); }
};

}  // namespace base
