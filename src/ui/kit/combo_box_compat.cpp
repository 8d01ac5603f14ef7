#include "ui/kit/combo_box_compat.h"

#include <algorithm>

namespace ui::combo_box_compat {

std::pair<Gtk::DropDown*, ComboModel> combo_from_texts(const std::vector<std::string>& texts) {
  const auto list = Gtk::StringList::create({texts.begin(), texts.end()});
  auto* combo = Gtk::make_managed<Gtk::DropDown>(list);
  keep_narrow(*combo);
  return {combo, {list, std::nullopt}};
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

void keep_narrow(Gtk::DropDown& combo) {
  static constexpr int widest = 70;  // characters
  const auto chosen = Gtk::SignalListItemFactory::create();
  chosen->signal_setup().connect([](const Glib::RefPtr<Gtk::ListItem>& item) {
    auto& label = *Gtk::make_managed<Gtk::Label>();
    label.set_ellipsize(Pango::EllipsizeMode::END);
    label.set_max_width_chars(widest);
    label.set_xalign(0);
    item->set_child(label);
  });
  chosen->signal_bind().connect([](const Glib::RefPtr<Gtk::ListItem>& item) {
    const auto text = std::dynamic_pointer_cast<Gtk::StringObject>(item->get_item())->get_string();
    auto& label = *static_cast<Gtk::Label*>(item->get_child());
    label.set_text(text);
    label.set_width_chars(std::min(static_cast<int>(text.length()), widest));
  });
  combo.set_list_factory(combo.get_factory());
  combo.set_factory(chosen);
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
