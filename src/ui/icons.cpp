#include "ui/icons.h"

#include <map>
#include <tuple>

#include "base/text.h"
#include "ui/theme.h"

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

namespace {

// The same icon often stands in every row of a list: it is drawn once.
Glib::RefPtr<Gdk::Texture> drawn(const std::string& svg, const std::string& tint, int size) {
  static std::map<std::tuple<std::string, std::string, int>, Glib::RefPtr<Gdk::Texture>> known;
  auto& texture = known[{svg, tint, size}];
  if (!texture)
    if (const auto drawing = decode_svg(with_visible_details(svg, tint), tint, size))
      texture = Gdk::Texture::create_for_pixbuf(drawing);
  return texture;
}

}  // namespace

Gtk::Image* icon(const std::string& svg, int size, const std::string& color) {
  auto* image = Gtk::make_managed<Gtk::Image>();
  image->set_pixel_size(size);
  const auto draw = sigc::track_object(
      [image, svg, size, color] {
        // Twice as large, for screens with small pixels.
        if (const auto texture = drawn(svg, theme::legible(color), 2 * size)) image->set(texture);
      },
      *image);
  Glib::signal_timeout().connect_once(draw, 1);
  Gtk::Settings::get_default()->property_gtk_application_prefer_dark_theme().signal_changed().connect(draw);
  return image;
}

Glib::RefPtr<Gdk::Texture> icon_texture(const std::string& svg, int size, const std::string& color) {
  const auto drawing = decode_svg(svg, color);
  const auto scaled = drawing ? drawing->scale_simple(size, size, Gdk::InterpType::BILINEAR) : drawing;
  return scaled ? Gdk::Texture::create_for_pixbuf(scaled) : Glib::RefPtr<Gdk::Texture>();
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
