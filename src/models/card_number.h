#pragma once

#include <string>
#include <string_view>

#include "base/digits.h"

// The number on a health card.
namespace models::card_number {

// A letter and nine digits, in either case and with any blanks. Private contracts and gateways have numbers of another
// form.
inline bool has_form(std::string_view written) {
  const std::string plain = base::digits::without_blanks(written);
  const auto is_letter = [](char sign) { return (sign >= 'A' && sign <= 'Z') || (sign >= 'a' && sign <= 'z'); };
  return plain.size() == 10 && is_letter(plain.front()) && base::digits::only(plain.substr(1));
}

}  // namespace models::card_number
