#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include <gtkmm.h>

#include "app_state.h"

// Small routines for the widgets that every page is made of.
namespace ui::utils {

// "&", "<" and ">" as text in Pango markup. Everything stored or received goes through here first.
std::string escape_markup(std::string_view text);

// The characters between two positions, in either order.
std::optional<std::string> auswahl_als_text(std::string_view text, std::int32_t from, std::int32_t to);

// What stands at the top of every page.
Gtk::Label* page_title(const std::string& text);

// Lets a person select the label's text and copy it with a right click or Control+c. Labels inside buttons and
// entries stay as they are, since a selectable label swallows the click; and no label stands in the way of the Tab key.
void mache_kopierbar(Gtk::Label& label);
void make_labels_selectable(Gtk::Widget& widget);

// A click anywhere into the entry moves the keyboard focus there.
void grab_focus_on_click(Gtk::Entry& entry);

// Makes a click on the button open and close the popover, which leaves the button before its window goes.
void attach_popover(Gtk::Button& button, Gtk::Popover& popover, const app_state::AppState& state);

// Empties a box, grid or list; popovers that hang on its children leave them first.
template <class Container>
void clear_children(Container& container, const app_state::AppState* state = nullptr) {
  while (Gtk::Widget* child = container.get_first_child()) {
    if (state) state->unparent_popovers_for_widget(*child);
    container.remove(*child);
  }
}

}  // namespace ui::utils
