#include "base/percent.h"

#include <glib.h>

#include <fmt/format.h>

namespace base::percent {
namespace {

struct Rule {
  bool blank_as_plus = false;
  bool keep_letters = false;
};

// How many bytes at the start of the text stay as they are; none where the first must be encoded.
std::size_t plain_bytes(std::string_view text, Rule rule) {
  if (g_ascii_isalnum(text[0]) || std::string_view("-._~").find(text[0]) != std::string_view::npos) return 1;
  if (!rule.keep_letters) return 0;
  const gunichar character = g_utf8_get_char_validated(text.data(), static_cast<gssize>(text.size()));
  if (!g_unichar_validate(character) || !g_unichar_isalnum(character)) return 0;
  return static_cast<std::size_t>(g_unichar_to_utf8(character, nullptr));
}

std::string encode_by(Rule rule, std::string_view text) {
  std::string encoded;
  while (!text.empty()) {
    const std::size_t plain = plain_bytes(text, rule);
    if (plain > 0)
      encoded += text.substr(0, plain);
    else if (text[0] == ' ' && rule.blank_as_plus)
      encoded += '+';
    else
      encoded += fmt::format("%{:02X}", static_cast<unsigned char>(text[0]));
    text.remove_prefix(plain > 0 ? plain : 1);
  }
  return encoded;
}

}  // namespace

std::string encode(std::string_view text) { return encode_by({}, text); }
std::string encode_with_plus(std::string_view text) { return encode_by({.blank_as_plus = true}, text); }
std::string encode_keeping_letters(std::string_view text) { return encode_by({.keep_letters = true}, text); }

}  // namespace base::percent
