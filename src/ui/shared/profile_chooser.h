#pragma once

#include <gtkmm.h>

#include "app_state.h"
#include "ui/shell/sidebar.h"

namespace ui::profile_chooser {

// Makes a click on the button open the seven view profiles; choosing one applies it to the sidebar. The caller
// registers the label that names the active profile (`AppState::register_ansicht_label`).
void attach(Gtk::Button& button, const sidebar::SidebarButtons& buttons, const app_state::AppState& state);

}  // namespace ui::profile_chooser
