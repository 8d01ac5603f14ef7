#pragma once

#include <gtkmm.h>

namespace ui::kit {

// What a widget asks of its layout in one direction.
struct Extent {
  int least = 0, natural = 0;
  bool expands = false;
};

inline Extent measured(Gtk::Widget& widget, Gtk::Orientation orientation, int for_size = -1) {
  Extent extent{.expands = widget.compute_expand(orientation)};
  int baseline = 0;
  widget.measure(orientation, for_size, extent.least, extent.natural, baseline, baseline);
  return extent;
}

}  // namespace ui::kit
