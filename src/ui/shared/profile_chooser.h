#pragma once

#include <gtkmm.h>

#include "app_state.h"
#include "ui/shared/view_profiles.h"

namespace ui::profile_chooser {

// Switches exactly the profile's menu entries on, remembers that, and names the profile on its buttons.
void apply_sidebar_profile(const view_profiles::ViewProfile& profile, const app_state::AppState& state);

// The button on a page that names the active view profile and offers all seven.
Gtk::Button& profile_button(const app_state::AppState& state);

// Makes a click on the button open the seven view profiles; choosing one applies it.
void attach(Gtk::Button& button, const app_state::AppState& state);

}  // namespace ui::profile_chooser
