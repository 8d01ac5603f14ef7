#include "ui/look/icons.h"

#include <map>
#include <tuple>

#include "base/text.h"
#include "ui/look/theme.h"

namespace ui::icons {
namespace {

// Drawings have white details, which would vanish on a light tint.
std::string with_visible_details(const std::string& svg, const std::string& tint) {
  const bool tinted = svg.find("currentColor") != std::string::npos;
  if (!tinted || theme::contrast(Gdk::RGBA(tint), Gdk::RGBA("#fff")) > 2) return svg;
  return base::text::replace_all(svg, "\"#fff\"", "\"#111622\"");
}

}  // namespace

std::string svg(const std::string& shapes) {
  return R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="24" height="24">)" + shapes + "</svg>";
}

Glib::RefPtr<Gdk::Pixbuf> decode_svg(const std::string& svg, const std::string& color, int size) {
  const std::string tinted = base::text::replace_all(svg, "currentColor", color);
  try {
    const auto loader = Gdk::PixbufLoader::create();
    if (size > 0) loader->set_size(size, size);
    loader->write(reinterpret_cast<const guint8*>(tinted.data()), tinted.size());
    loader->close();
    return loader->get_pixbuf();
  } catch (const Glib::Error&) {
    return {};
  }
}

Glib::RefPtr<Gdk::Texture> icon_texture(const std::string& svg, int size, const std::string& color) {
  // The same icon often stands in every row of a list: it is drawn once.
  static std::map<std::tuple<std::string, std::string, int>, Glib::RefPtr<Gdk::Texture>> known;
  auto& texture = known[{svg, color, size}];
  if (!texture)
    if (const auto drawing = decode_svg(with_visible_details(svg, color), color, size))
      texture = Gdk::Texture::create_for_pixbuf(drawing);
  return texture;
}

Gtk::Image* icon(const std::string& svg, int size, const std::string& color) {
  auto* image = Gtk::make_managed<Gtk::Image>();
  image->set_pixel_size(size);
  const auto draw = sigc::track_object(
      [image, svg, size, color] {
        // Twice as large, for screens with small pixels.
        if (const auto texture = icon_texture(svg, 2 * size, theme::legible(color))) image->set(texture);
      },
      *image);
  Glib::signal_timeout().connect_once(draw, 1);
  Gtk::Settings::get_default()->property_gtk_application_prefer_dark_theme().signal_changed().connect(draw);
  return image;
}

Gtk::Button* icon_button(const std::string& svg, int size, const std::string& color, const std::string& name) {
  auto* button = Gtk::make_managed<Gtk::Button>();
  button->set_child(*icon(svg, size, color));
  // For a visible widget, GTK would ask the screen at once whether the pointer is on it; in a list that adds up.
  button->set_visible(false);
  button->set_tooltip_text(name);
  button->set_visible();
  gtk_accessible_update_property(GTK_ACCESSIBLE(button->gobj()), GTK_ACCESSIBLE_PROPERTY_LABEL, name.c_str(), -1);
  return button;
}

Gtk::Box* icon_label(const std::string& svg, int size, const std::string& color, const std::string& caption) {
  auto* box = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
  box->append(*icon(svg, size, color));
  box->append(*Gtk::make_managed<Gtk::Label>(caption));
  return box;
}

}  // namespace ui::icons
