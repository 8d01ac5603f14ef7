#include "ui/kit/excerpt.h"

#include "base/text.h"

namespace ui::kit {

std::string excerpt(std::string_view text, std::size_t characters, int lines) {
  std::string kept = base::text::first(text, characters);
  for (char& byte : kept)
    if (byte == '\n' && --lines < 1) byte = ' ';
  return kept.size() < text.size() ? kept + "…" : kept;
}

}  // namespace ui::kit
