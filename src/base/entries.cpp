#include "base/entries.h"

#include <glib.h>

#include "base/text.h"

namespace base::entries {
namespace {

enum class Fit { none, beginning, whole };

// What follows the letters, or null where the text reads otherwise. A blank also fits the text's end.
const char* after(const char* letters, const char* text) {
  while (*letters) {
    const gunichar is = g_utf8_get_char(*text ? text : " ");
    if (is == g_utf8_get_char(letters))
      letters = g_utf8_next_char(letters);
    else if (is != ',' && !g_unichar_ismark(is))
      return nullptr;
    if (*text) text = g_utf8_next_char(text);
  }
  return text;
}

// Where " (ID 130)" begins, or the end.
std::size_t end_of_name(const std::string& text) {
  const std::size_t size = text.size(), bracket = text.rfind(" (");
  return bracket != text.npos && text.back() == ')' && g_ascii_isdigit(text[size - 2]) ? bracket : size;
}

Fit fit(const std::string& letters, const std::string& entry) {
  const char* const begin = entry.c_str();
  const char* const end = begin + end_of_name(entry);
  if (const char* rest = after(letters.c_str(), begin)) {
    while (g_unichar_ismark(g_utf8_get_char(rest))) rest = g_utf8_next_char(rest);
    return rest == end || !*rest ? Fit::whole : Fit::beginning;
  }
  if (!g_unichar_isalpha(g_utf8_get_char(letters.c_str()))) return Fit::none;
  bool in_word = false;
  for (const char* at = begin; at < end; at = g_utf8_next_char(at)) {
    const gunichar is = g_utf8_get_char(at);
    if (!in_word && g_unichar_isalpha(is) && after(letters.c_str(), at)) return Fit::beginning;
    in_word = g_unichar_isalnum(is) || g_unichar_ismark(is);
  }
  return Fit::none;
}

}  // namespace

std::optional<Meant> meant_by(std::string_view letters, const std::vector<std::string>& entries) {
  const std::string typed = text::taken_apart(letters);
  std::optional<Meant> begun, whole;
  for (std::size_t place = 0; place < entries.size(); ++place) {
    const Fit how = fit(typed, text::taken_apart(entries[place]));
    if (how == Fit::none) continue;
    std::optional<Meant>& found = how == Fit::whole ? whole : begun;
    found = found ? Meant{found->place, false} : Meant{place, true};
  }
  return whole ? whole : begun;
}

}  // namespace base::entries
