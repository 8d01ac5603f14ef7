#pragma once

#include <string>

#include <gtkmm.h>

// Icons from SVG texts, in which "currentColor" stands for the colour of the place.
namespace ui::icons {

// A drawing from its shapes, on the 24 by 24 units that all icons have.
std::string svg(const std::string& shapes);

// The drawing in its own size, or as wide and high as asked for.
Glib::RefPtr<Gdk::Pixbuf> decode_svg(const std::string& svg, const std::string& color, int size = 0);

// An image that the main loop fills a moment later, so that a page with dozens of them stands at once. Its colour stays
// readable when the look changes.
Gtk::Image* icon(const std::string& svg, int size, const std::string& color);
// The drawing at once and in exactly that colour; nothing where the SVG cannot be read.
Glib::RefPtr<Gdk::Texture> icon_texture(const std::string& svg, int size, const std::string& color);
// A button of an icon alone. Its name is the tooltip, and what a screen reader says.
Gtk::Button* icon_button(const std::string& svg, int size, const std::string& color, const std::string& name);
Gtk::Box* icon_label(const std::string& svg, int size, const std::string& color, const std::string& caption);

}  // namespace ui::icons
