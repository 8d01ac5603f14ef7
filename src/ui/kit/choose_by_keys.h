#pragma once

#include <functional>
#include <optional>
#include <string>

#include <gtkmm.h>

#include "base/entries.h"

namespace ui::kit {

// How keys choose in a drop-down. Letters lead to the entry that they fit, and open a closed list. The arrows go on
// from there, or from the chosen entry. Enter and Tab take the entry, and Tab goes on to the next field. While the
// letters fit several entries or none, both only ring the bell: whoever types without looking up must not get somebody
// else. GTK would pass over letters, start at the top, and take the entry on which the mouse happens to lie.
//
// `meant_by` finds an entry by its letters, and sees to it that `rows` has it.
using MeantBy = std::function<std::optional<base::entries::Meant>(const std::string& letters)>;
void choose_by_keys(Gtk::DropDown& drop_down, Gtk::Widget& rows, MeantBy meant_by);

}  // namespace ui::kit
