#pragma once

#include <string>
#include <vector>

namespace models::menu {

struct Group {
  std::string category;
  std::vector<std::string> keys;
};

// The menu keys, which the sidebar, the access rule and the pages share.
struct SidebarEntries {
  static const std::vector<Group>& groups();
  static const std::vector<std::string>& all();  // in menu order
};

}  // namespace models::menu
