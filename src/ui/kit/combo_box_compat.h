#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <gtkmm.h>

// Drop-downs of texts, or of texts with an id beside each.
namespace ui::combo_box_compat {

using Ids = std::optional<std::vector<std::string>>;

// What the drop-down shows, and the ids in the same order where it has any.
struct ComboModel {
  Glib::RefPtr<Gtk::StringList> texts;
  Ids ids;
};

std::pair<Gtk::DropDown*, ComboModel> combo_from_texts(const std::vector<std::string>& texts);
// Pairs of id and text.
std::pair<Gtk::DropDown*, ComboModel> combo_from_items(const std::vector<std::pair<std::string, std::string>>& items);
// Cuts a very long chosen text short, before it pushes the buttons of its window off the screen. Those above have it.
void keep_narrow(Gtk::DropDown& combo);

std::optional<std::string> combo_active_text(const Gtk::DropDown& combo);
std::optional<std::string> combo_active_id(const Gtk::DropDown& combo, const Ids& ids);
// Selects the first entry with that id; keeps the selection where there is none.
void combo_set_active_id(Gtk::DropDown& combo, const Ids& ids, const std::string& id);

}  // namespace ui::combo_box_compat
