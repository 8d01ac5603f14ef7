#include "ui/shared/profile_chooser.h"

#include "ui/look/icons.h"
#include "ui/pages/sidebar_config.h"
#include "ui/kit/labels.h"
#include "ui/shared/view_profiles.h"

using app_state::AppState;

namespace ui::profile_chooser {
namespace {

class ProfileChooser : public Gtk::Popover {
 public:
  ProfileChooser(const sidebar::SidebarButtons& buttons, const AppState& state) : buttons_(buttons), state_(state) {
    auto& list = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 4);
    list.set_margin(6);
    for (const view_profiles::ViewProfile& profile : view_profiles::all()) {
      auto& button = *Gtk::make_managed<Gtk::Button>();
      button.set_child(*icons::icon_label(profile.icon, 16, profile.color, profile.label));
      button.set_halign(Gtk::Align::START);
      button.signal_clicked().connect([this, &profile] { choose(profile); });
      list.append(button);
    }
    set_child(list);
  }

 private:
  void choose(const view_profiles::ViewProfile& profile) {
    popdown();
    sidebar_config::apply_sidebar_profile(profile.keys, buttons_, state_);
  }

  const sidebar::SidebarButtons buttons_;
  const AppState state_;
};

}  // namespace

void attach(Gtk::Button& button, const sidebar::SidebarButtons& buttons, const AppState& state) {
  utils::attach_popover(button, *Gtk::make_managed<ProfileChooser>(buttons, state), state);
}

}  // namespace ui::profile_chooser
