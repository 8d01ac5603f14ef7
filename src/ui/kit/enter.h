#pragma once

#include "ui/kit/layout.h"

// What Enter does among fields that one button takes together. FormWindow has it built in.
namespace ui::kit {

// From the last field Enter presses the button. Where that sends, bills or exports something, it only leads there.
enum class AtEnd { press, lead };

// Fields of a page that work as those of a form: Enter leads from one to the next, as Tab does. It passes over buttons,
// and opens a drop-down, in which the Enter that takes an entry leads on, too. Once the button's work has emptied the
// fields, the keyboard is in the first one to type in. Returns its widget, to stand in a layout.
Gtk::Widget& as_form(Item fields, Gtk::Button& button, AtEnd at_end = AtEnd::press);

// Enter also passes over a drop-down in which a field beside it has chosen already.
void mark_settled(Gtk::DropDown& drop_down, bool settled);

// What `as_form` consists of. `lead` moves the keyboard on, and says whether there was anything left to move it to.
void work_by_enter(Gtk::Widget& around, Gtk::Button& button, sigc::slot<bool()> lead, AtEnd at_end = AtEnd::press);
bool lead_on(Gtk::Widget& fields);
// For the Enter that has just taken an entry. From the last field it only leads to the button, whose next one it is.
void lead_on_from(Gtk::DropDown& chosen);

}  // namespace ui::kit
