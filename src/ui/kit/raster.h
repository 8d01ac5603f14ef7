#pragma once

#include <string>
#include <string_view>

#include <gtkmm.h>

// Facts as lines of monospace text. Widths count characters.
namespace ui::utils {

// "Name ... : Meier", with the colon in the column that the width names.
std::string raster_label(std::string_view key, std::string_view value, std::size_t width);
std::string raster_kv(std::string_view prefix, std::string_view key, std::string_view value, std::size_t width);

Gtk::Label* raster_section(const std::string& title);

}  // namespace ui::utils
