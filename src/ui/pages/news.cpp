#include "ui/pages/news.h"

#include <cstdlib>
#include <filesystem>
#include <string_view>

namespace ui::news {

bool running_in_flatpak() {
  std::error_code unreadable;
  if (std::filesystem::exists("/.flatpak-info", unreadable)) return true;
  const char* pretended = std::getenv("KX_FAKE_FLATPAK");
  return pretended && std::string_view(pretended) == "1";
}

}  // namespace ui::news
