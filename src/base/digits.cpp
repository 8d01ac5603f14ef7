#include "base/digits.h"

#include <glib.h>

#include "base/text.h"

namespace base::digits {

std::string without_blanks(std::string_view text) {
  const std::string sound = text::valid(text);
  std::string kept;
  for (const char *at = sound.c_str(), *next = at; *at; at = next) {
    next = g_utf8_next_char(at);
    if (!g_unichar_isspace(g_utf8_get_char(at))) kept.append(at, next);
  }
  return kept;
}

}  // namespace base::digits
