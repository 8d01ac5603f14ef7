#pragma once

#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace support {

// "30 82 01 2C" as four bytes.
inline std::string bytes(std::string_view hex) {
  std::string digits, result;
  for (const char digit : hex)
    if (digit != ' ') digits += digit;
  for (std::size_t at = 0; at < digits.size(); at += 2)
    result += static_cast<char>(std::stoi(digits.substr(at, 2), nullptr, 16));
  return result;
}

// The text of the error, for comparing; a success says that it is one.
template <class Value>
std::string refusal(const base::Result<Value>& result) {
  return result ? "(no error)" : result.error().text;
}

// Hands `read` every truncation of a good file and so many copies with a few bytes changed, the same in every run. Each
// lies in memory of exactly its size, so that the sanitizers see a step beyond it.
template <class Read>
void for_each_damaged(const std::string& good, int mutations, Read read) {
  const auto hand = [&](const std::vector<char>& copy) { read(std::string_view(copy.data(), copy.size())); };
  for (auto end = good.begin(); end != good.end(); ++end) hand({good.begin(), end});
  std::mt19937 chance(1);
  while (mutations-- > 0) {
    std::vector<char> copy(good.begin(), good.end());
    for (auto changes = chance() % 3 + 1; changes > 0; --changes)
      copy[chance() % copy.size()] = static_cast<char>(chance());
    hand(copy);
  }
}

}  // namespace support
