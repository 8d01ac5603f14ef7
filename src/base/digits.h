#pragma once

#include <string>
#include <string_view>

// Numbers that are names, such as an IK or a PZN, and stay texts. Digits are "0" to "9" and no others.
namespace base::digits {

// Also true of an empty text.
inline bool only(std::string_view text) { return text.find_first_not_of("0123456789") == text.npos; }

// "INV-2025-03" has "202503".
inline std::string of(std::string_view text) {
  std::string found(text);
  std::erase_if(found, [](char character) { return character < '0' || character > '9'; });
  return found;
}

// People write such numbers in groups: "109 519 005" is "109519005".
std::string without_blanks(std::string_view text);

}  // namespace base::digits
