#pragma once

#include <string>

#include <gtkmm.h>

// What a screen reader says where GTK has no words of its own.
namespace ui::speech {

// Whatever gets the keyboard in this window is named by the text that it shows. That is early enough for a screen
// reader, and spares a page the names of all that nobody turns to.
void watch(GtkWindow* window);

// The text that a person reads in the widget, without that of its buttons.
std::string text_in(Gtk::Widget& widget);
// Puts words before that text which are only seen above the widget, such as a list's last heading.
Gtk::Widget& begins_with(Gtk::Widget& widget, const std::string& words);

void name(const Gtk::Widget& widget, const std::string& name);

// Reads a message with the button that has the keyboard in its window, or in place of the label that has it.
void read_out(const std::string& message, Gtk::Window& window, Gtk::Widget& focus);

// Says a text without moving the keyboard, once it is on the screen beside the widget.
void say(Gtk::Widget& beside, const Glib::ustring& text);

}  // namespace ui::speech
