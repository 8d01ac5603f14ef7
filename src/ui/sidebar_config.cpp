#include "ui/sidebar_config.h"

#include <algorithm>

#include "db/config_db.h"
#include "ui/view_profiles.h"

namespace ui::sidebar_config {

void apply_sidebar_profile(const std::vector<std::string>& keys, const sidebar::SidebarButtons& buttons,
                           const app_state::AppState& state) {
  auto config = db::config_db::ConfigDb::open();
  for (const std::string& key : db::config_db::SidebarEntries::all()) {
    const bool wanted = std::find(keys.begin(), keys.end(), key) != keys.end();
    if (config) static_cast<void>(config->set_sidebar_visible(key, wanted));
    buttons.show(key, wanted, state);
  }
  for (const view_profiles::ViewProfile& profile : view_profiles::all())
    if (profile.keys == keys) state.set_ansicht_label(profile.active_text);
}

}  // namespace ui::sidebar_config
