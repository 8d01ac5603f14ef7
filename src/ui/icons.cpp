#include "ui/icons.h"

#include "base/text.h"

namespace ui::icons {

Glib::RefPtr<Gdk::Pixbuf> decode_svg(const std::string& svg, const std::string& color) {
  const std::string tinted = base::text::replace_all(svg, "currentColor", color);
  try {
    const auto loader = Gdk::PixbufLoader::create();
    loader->write(reinterpret_cast<const guint8*>(tinted.data()), tinted.size());
    loader->close();
    return loader->get_pixbuf();
  } catch (const Glib::Error&) {
    return {};
  }
}

Gtk::Image* icon(const std::string& svg, int size, const std::string& color) {
  auto* image = Gtk::make_managed<Gtk::Image>();
  image->set_pixel_size(size);
  Glib::signal_timeout().connect_once(sigc::track_object(
                                          [image, svg, color] {
                                            if (const auto drawing = decode_svg(svg, color))
                                              image->set(Gdk::Texture::create_for_pixbuf(drawing));
                                          },
                                          *image),
                                      1);
  return image;
}

Glib::RefPtr<Gdk::Texture> icon_texture(const std::string& svg, int size, const std::string& color) {
  const auto drawing = decode_svg(svg, color);
  const auto scaled = drawing ? drawing->scale_simple(size, size, Gdk::InterpType::BILINEAR) : drawing;
  return scaled ? Gdk::Texture::create_for_pixbuf(scaled) : Glib::RefPtr<Gdk::Texture>();
}

Gtk::Box* icon_label(const std::string& svg, int size, const std::string& color, const std::string& caption) {
  auto* box = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
  box->append(*icon(svg, size, color));
  box->append(*Gtk::make_managed<Gtk::Label>(caption));
  return box;
}

}  // namespace ui::icons
