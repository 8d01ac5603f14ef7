#pragma once

#include <gtkmm.h>

// What GTK leaves to the program, for those who work without a mouse.
namespace ui::keyboard {

// From a key to the next click, the window shows where the keyboard is. GTK alone would hide that after three seconds,
// and after every key that does not move it. An arrow key chooses within a group of tick boxes, and leaves a single one
// as it is.
void watch(Gtk::Window& window);
bool is_in_use();  // since the last click

// On the widget or on something within it, also while another window is in front and GTK's own marks of it are gone.
bool is_in(const Gtk::Widget& widget);

// For a page that has come to the front: whoever got there by a key goes on in it.
void follow_into(Gtk::Widget& page);

// The arrow keys choose a row, and Tab leaves the list. GTK's Tab would choose every row on its way.
void leave_by_tab(Gtk::ListBox& list);

// Hears of a key before the widget and whatever is in it, and keeps it from them where it returns true.
void intercept(Gtk::Widget& widget, sigc::slot<bool(guint key)> hear);

}  // namespace ui::keyboard
