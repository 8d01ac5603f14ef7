#pragma once

#include <chrono>

#include <glib.h>

namespace support {

// Lets every timer expire that was started a moment ago to wait that long; how many there were.
inline int let_pass(std::chrono::microseconds time) {
  const guint newest = g_idle_add([](gpointer) { return 0; }, nullptr);
  int expired = 0;
  for (guint id = 1; id < newest; ++id) {
    GSource* timer = g_main_context_find_source_by_id(nullptr, id);
    const std::chrono::microseconds left(timer ? g_source_get_ready_time(timer) - g_get_monotonic_time() : 0);
    if (left < time / 2 || left > time * 11 / 10) continue;
    g_source_set_ready_time(timer, 0);
    ++expired;
  }
  return expired;
}

}  // namespace support
