#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include <gtkmm.h>

// Small routines for the widgets that every page is made of.
namespace ui::utils {

// The characters between two positions, in either order.
std::optional<std::string> auswahl_als_text(std::string_view text, std::int32_t from, std::int32_t to);

// Lets a person select the label's text and copy it with a right click or Control+c. Labels inside buttons and
// entries stay as they are, since a selectable label swallows the click; and no label stands in the way of the Tab key.
void mache_kopierbar(Gtk::Label& label);

// A click anywhere into the entry moves the keyboard focus there.
void grab_focus_on_click(Gtk::Entry& entry);

// Scrolls what is out of sight to where a popover can point at it. GTK would end the program on many desktops.
void bring_into_sight(Gtk::Widget& widget);

// Makes a click on the button open and close the popover, which leaves the button before its window goes.
void attach_popover(Gtk::Button& button, Gtk::Popover& popover);

// The popover that has just taken the window's keyboard, or null. Once for each mark, for those who listen to the
// window: it does not hear of what is pressed in a popover.
GtkWidget* newly_opened_popover(GtkWindow* window, const char* heard_mark);

// Gives the keyboard to the widget or to the first thing in it, and scrolls nothing. For what was just made or moved:
// GTK would scroll to where it lay at the last layout.
void focus_in_place(Gtk::Widget& widget);
// To the widget itself, whatever there is in it.
void rest_in_place(Gtk::Widget& widget);
// To what is around it. The next Tab leads back, or on where the widget was locked meanwhile.
void rest_beside(Gtk::Widget& widget);

// Hides the child of a box now and destroys it a moment later: the handler that replaces it may be its own.
void retire(Gtk::Widget& widget);

}  // namespace ui::utils
