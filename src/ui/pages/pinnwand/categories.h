#pragma once

#include <span>

namespace ui::pinnwand {

struct Category {
  const char* id;  // stored, and sent to the server
  const char* label;
  const char* shapes;  // of its icon
};

std::span<const Category> categories();

}  // namespace ui::pinnwand
