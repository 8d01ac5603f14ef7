#pragma once

#include <string>
#include <vector>

namespace ui::view_profiles {

// A fixed choice of menu entries, offered at login, in the sidebar, on the dashboard and in the menu management.
struct ViewProfile {
  std::string id;
  std::string label;
  std::string icon;  // SVG
  std::string color;
  std::string active_text;        // what the profile buttons say while it applies
  std::vector<std::string> keys;  // the menu entries that it switches on; all others go off
};

const std::vector<ViewProfile>& all();

}  // namespace ui::view_profiles
