#include "business/billing/iban.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/digits.h"

namespace business::iban {
namespace {

bool is_digit(char sign) { return sign >= '0' && sign <= '9'; }
bool is_letter(char sign) { return sign >= 'A' && sign <= 'Z'; }

// ISO 13616: with its first four signs at the end and "10" to "35" for the letters, it leaves 1 when divided by 97.
bool is_sound(const std::string& iban) {
  constexpr std::size_t shortest = 15, longest = 34, german = 22;
  if (iban.size() < shortest || iban.size() > longest) return false;
  if (iban.starts_with("DE") && iban.size() != german) return false;
  if (!is_letter(iban[0]) || !is_letter(iban[1]) || !is_digit(iban[2]) || !is_digit(iban[3])) return false;
  int rest = 0;
  for (const char sign : iban.substr(4) + iban.substr(0, 4)) {
    if (!is_digit(sign) && !is_letter(sign)) return false;
    rest = is_digit(sign) ? (rest * 10 + sign - '0') % 97 : (rest * 100 + sign - 'A' + 10) % 97;
  }
  return rest == 1;
}

}  // namespace

base::Result<std::string> grouped(std::string_view typed) {
  std::string iban = base::digits::without_blanks(typed);
  std::ranges::transform(iban, iban.begin(), [](char sign) {
    return sign >= 'a' && sign <= 'z' ? static_cast<char>(sign - 'a' + 'A') : sign;
  });
  for (const std::string_view prefix : {"IBAN", ":"})
    if (iban.starts_with(prefix)) iban.erase(0, prefix.size());
  if (iban.empty()) return iban;
  if (!is_sound(iban))
    return base::fail(
        fmt::format("Die IBAN „{}“ stimmt nicht: Ihre Prüfziffern passen nicht zu den übrigen Stellen. "
                    "Bitte vergleichen Sie sie mit dem Kontoauszug.",
                    typed));
  for (std::size_t at = 4; at < iban.size(); at += 5) iban.insert(at, " ");
  return iban;
}

}  // namespace business::iban
