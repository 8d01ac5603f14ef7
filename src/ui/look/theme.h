#pragma once

#include <string>

#include <gtkmm.h>

// The two looks of the program. The base stylesheet always applies; the dark one lies over it.
namespace ui::theme {

// Installs the stylesheet that both looks share, once a run.
void install_base_stylesheet();

bool is_dark();

// From 1, which nobody can read, to 21; text wants 4.5.
double contrast(const Gdk::RGBA& one, const Gdk::RGBA& other);
// A colour for markup or an icon, as much lighter or darker as it takes to read it on the pages of the look in use.
std::string legible(const std::string& color);

class ThemeManager {
 public:
  // Shows the look that was chosen last; the dark one where none was.
  ThemeManager();

  bool current() const { return dark_; }  // true: the dark look
  // Changes every open window at once and remembers the choice.
  void set_theme(bool dark);

 private:
  void show(bool dark);

  Glib::RefPtr<Gtk::CssProvider> provider_ = Gtk::CssProvider::create();
  bool dark_ = true;
};

}  // namespace ui::theme
