#include "base/text.h"

#include <glib.h>

#include <memory>

namespace base::text {
namespace {

struct Free {
  void operator()(char* memory) const { g_free(memory); }
};
using Owned = std::unique_ptr<char, Free>;

Owned normalized(std::string_view text, GNormalizeMode mode) {
  const std::string sound = valid(text);
  return Owned(g_utf8_normalize(sound.data(), static_cast<gssize>(sound.size()), mode));
}

// To Unicode, these are letters of their own.
std::string with_strokes_apart(std::string text) {
  for (const auto& [letter, apart] : {std::pair("ı", "i\u0335"), {"ł", "l\u0335"}, {"đ", "d\u0335"}, {"ø", "o\u0335"}})
    text = replace_all(std::move(text), letter, apart);
  return text;
}

Owned folded(std::string_view text) { return Owned(g_utf8_casefold(normalized(text, G_NORMALIZE_ALL).get(), -1)); }

bool starts_character(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) != 0x80; }

}  // namespace

std::string_view trim(std::string_view text) {
  const auto character_at = [&](std::size_t position) {
    return g_utf8_get_char_validated(text.data() + position, static_cast<gssize>(text.size() - position));
  };
  const auto blank = [](gunichar character) { return character < 0x110000 && g_unichar_isspace(character) != 0; };
  std::size_t begin = 0;
  while (begin < text.size() && blank(character_at(begin))) {
    do ++begin;
    while (begin < text.size() && !starts_character(text[begin]));
  }
  std::size_t end = text.size();
  while (end > begin) {
    std::size_t last = end - 1;
    while (last > begin && !starts_character(text[last])) --last;
    if (!blank(character_at(last))) break;
    end = last;
  }
  return text.substr(begin, end - begin);
}

std::size_t length(std::string_view text) {
  std::size_t count = 0;
  for (const char byte : text) count += starts_character(byte) ? 1 : 0;
  return count;
}

std::string first(std::string_view text, std::size_t characters) {
  std::size_t count = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (starts_character(text[at]) && count++ == characters) return std::string(text.substr(0, at));
  }
  return std::string(text);
}

bool same_letters(std::string_view left, std::string_view right) {
  return std::string_view(folded(left).get()) == std::string_view(folded(right).get());
}

bool same_words(std::string_view left, std::string_view right) {
  // Folding has made plain blanks of all others.
  const auto words = [](std::string_view text) { return listed(folded(text).get(), ' '); };
  return words(left) == words(right);
}

std::string lower(std::string_view text) {
  // GLib's own lowering of whole texts follows the process locale.
  std::string lowered;
  const std::string sound = valid(text);
  for (const char* at = sound.c_str(); *at; at = g_utf8_next_char(at)) {
    char bytes[6];
    lowered.append(bytes, static_cast<std::size_t>(g_unichar_to_utf8(g_unichar_tolower(g_utf8_get_char(at)), bytes)));
  }
  return lowered;
}

std::string without_accents(std::string_view text) {
  std::string plain;
  const std::string apart = with_strokes_apart(normalized(text, G_NORMALIZE_DEFAULT).get());
  for (const char *at = apart.c_str(), *next; *at; at = next) {
    next = g_utf8_next_char(at);
    if (!g_unichar_ismark(g_utf8_get_char(at))) plain.append(at, next);
  }
  return plain;
}

std::string taken_apart(std::string_view text) { return with_strokes_apart(folded(text).get()); }

std::string valid(std::string_view text) {
  const auto size = static_cast<gssize>(text.size());
  if (text.empty() || g_utf8_validate(text.data(), size, nullptr)) return std::string(text);
  return Owned(g_utf8_make_valid(text.data(), size)).get();
}

std::vector<std::string> split(std::string_view text, char separator) {
  std::vector<std::string> parts;
  for (std::size_t begin = 0;;) {
    const std::size_t end = text.find(separator, begin);
    parts.emplace_back(text.substr(begin, end - begin));
    if (end == std::string_view::npos) return parts;
    begin = end + 1;
  }
}

std::vector<std::string> listed(std::string_view text, char separator) {
  std::vector<std::string> parts;
  for (const std::string& part : split(text, separator))
    if (const auto trimmed = trim(part); !trimmed.empty()) parts.emplace_back(trimmed);
  return parts;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string joined;
  for (const std::string& part : parts) {
    if (&part != &parts.front()) joined += separator;
    joined += part;
  }
  return joined;
}

std::string first_ten(std::vector<std::string> parts) {
  constexpr std::size_t most = 10;
  const bool more = parts.size() > most;
  if (more) parts.resize(most);
  return join(parts, ", ") + (more ? " …" : "");
}

std::string replace_all(std::string text, std::string_view from, std::string_view to) {
  for (std::size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size()))
    text.replace(at, from.size(), to);
  return text;
}

std::string escape_xml(std::string_view text, Apostrophe apostrophe) {
  std::string escaped = replace_all(std::string(text), "&", "&amp;");
  escaped = replace_all(replace_all(replace_all(std::move(escaped), "<", "&lt;"), ">", "&gt;"), "\"", "&quot;");
  return apostrophe == Apostrophe::kept ? escaped : replace_all(std::move(escaped), "'", "&apos;");
}

}  // namespace base::text
