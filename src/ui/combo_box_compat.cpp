#include "ui/combo_box_compat.h"

#include <algorithm>

namespace ui::combo_box_compat {

std::pair<Gtk::DropDown*, ComboModel> combo_from_texts(const std::vector<std::string>& texts) {
  const auto list = Gtk::StringList::create({texts.begin(), texts.end()});
  return {Gtk::make_managed<Gtk::DropDown>(list), {list, std::nullopt}};
}

std::pair<Gtk::DropDown*, ComboModel> combo_from_items(const std::vector<std::pair<std::string, std::string>>& items) {
  std::vector<std::string> ids, texts;
  for (const auto& [id, text] : items) {
    ids.push_back(id);
    texts.push_back(text);
  }
  auto made = combo_from_texts(texts);
  made.second.ids = std::move(ids);
  return made;
}

std::optional<std::string> combo_active_text(const Gtk::DropDown& combo) {
  const auto texts = std::dynamic_pointer_cast<const Gtk::StringList>(combo.get_model());
  const guint selected = combo.get_selected();
  if (!texts || selected >= texts->get_n_items()) return std::nullopt;
  return texts->get_string(selected).raw();
}

std::optional<std::string> combo_active_id(const Gtk::DropDown& combo, const Ids& ids) {
  const guint selected = combo.get_selected();
  if (!ids || selected >= ids->size()) return std::nullopt;
  return (*ids)[selected];
}

void combo_set_active_id(Gtk::DropDown& combo, const Ids& ids, const std::string& id) {
  if (!ids) return;
  const auto found = std::find(ids->begin(), ids->end(), id);
  if (found != ids->end()) combo.set_selected(static_cast<guint>(found - ids->begin()));
}

}  // namespace ui::combo_box_compat
