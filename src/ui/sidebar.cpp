#include "ui/sidebar.h"

#include "db/config_db.h"
#include "ui/news.h"
#include "ui/patient_chooser.h"

namespace ui::sidebar {

void SidebarButtons::show(const std::string& menu_key, bool switched_on, const app_state::AppState& state) const {
  if (const auto entry = entries.find(menu_key); entry != entries.end())
    entry->second->set_visible(switched_on && state.may_open(menu_key) &&
                               (menu_key != "news" || news::running_in_flatpak()));
}

Sidebar create_sidebar(const app_state::AppState& state) {
  auto& column = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 2);
  column.add_css_class("sidebar");
  SidebarButtons buttons;
  std::vector<std::string> keys = db::config_db::SidebarEntries::all();
  keys.push_back("sidebar_config");
  for (const std::string& key : keys) {
    auto& button = *Gtk::make_managed<Gtk::Button>(key);
    column.append(button);
    buttons.entries[key] = &button;
    buttons.show(key, true, state);
  }
  patient_chooser::attach(*buttons.entries["global_patient"], state);
  buttons.logout = Gtk::make_managed<Gtk::Button>("Abmelden");
  column.append(*buttons.logout);
  auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
  scrolled.set_policy(Gtk::PolicyType::NEVER, Gtk::PolicyType::AUTOMATIC);
  scrolled.set_child(column);
  return {&scrolled, buttons};
}

}  // namespace ui::sidebar
