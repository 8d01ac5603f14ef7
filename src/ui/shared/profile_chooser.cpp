#include "ui/shared/profile_chooser.h"

#include "db/config_db.h"
#include "models/menu.h"
#include "ui/kit/kit.h"
#include "ui/kit/labels.h"
#include "ui/look/icons.h"

using namespace ui::kit;
using app_state::AppState;
using ui::view_profiles::ViewProfile;

namespace ui::profile_chooser {

void apply_sidebar_profile(const ViewProfile& profile, const AppState& state) {
  // Whether or not it can be remembered, it applies now.
  if (const auto remembered = with_store(&db::config_db::ConfigDb::show_only, profile.keys); !remembered)
    show_message(state.get_window(), "Das Ansichtsprofil konnte nicht gespeichert werden.", remembered.error().text);
  for (const std::string& key : models::menu::SidebarEntries::all())
    state.signal_menu_changed().emit(key, std::ranges::find(profile.keys, key) != profile.keys.end());
  state.set_ansicht_label(profile.active_text);
}

Gtk::Button& profile_button(const AppState& state) {
  Button& made = button("Ansichtsprofil", {});
  state.register_ansicht_label(*static_cast<Gtk::Label*>(made.get_child()));
  attach(made, state);
  return made;
}

void attach(Gtk::Button& opener, const AppState& state) {
  auto& popover = make<Gtk::Popover>();
  Items profiles;
  for (const ViewProfile& profile : view_profiles::all()) {
    Button& choice = button("", [&popover, &profile, state] {
      popover.popdown();
      apply_sidebar_profile(profile, state);
    });
    choice.set_child(*icons::icon_label(profile.icon, 16, profile.color, profile.label));
    profiles.push_back(wide(choice));
  }
  popover.set_child(column(profiles, Gap::tight));
  utils::attach_popover(opener, popover);
}

}  // namespace ui::profile_chooser
