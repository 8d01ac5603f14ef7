#pragma once

#include <string>

#include <gtkmm.h>

namespace ui::utils {

// The picture with its longer side at `size`, filled in by the main loop a moment later; nothing when it is not there.
Gtk::Image* load_image(const std::string& name, int size);

// The product's logo, always.
Gtk::Image* load_logo_image(int size);

}  // namespace ui::utils
