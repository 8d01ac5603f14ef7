#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace ui::kit {

// As much of a stranger's text as leaves room for everything else: it ends in "…" after that many characters, and what
// follows the last of its lines runs on in it.
std::string excerpt(std::string_view text, std::size_t characters = 200, int lines = 1);

}  // namespace ui::kit
