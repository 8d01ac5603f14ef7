#include "ui/kit/raster.h"

#include "base/text.h"
#include "ui/kit/layout.h"

namespace ui::utils {

std::string raster_label(std::string_view key, std::string_view value, std::size_t width) {
  const std::size_t used = base::text::length(key) + 3;
  return std::string(key) + " " + std::string(width > used ? width - used : 0, '.') + " : " + std::string(value);
}

std::string raster_kv(std::string_view prefix, std::string_view key, std::string_view value, std::size_t width) {
  return raster_label(std::string(prefix) + " " + std::string(key), value, width);
}

Gtk::Label* raster_section(const std::string& title) {
  kit::Label& label = kit::text(kit::bold(title));
  label.set_halign(Gtk::Align::START);
  label.add_css_class("ispf-col-header");
  return &label;
}

}  // namespace ui::utils
