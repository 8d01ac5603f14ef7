#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Finding an entry of a list by its first letters.
namespace base::entries {

struct Meant {
  std::size_t place;  // of the first entry that the letters fit
  bool alone;         // They fit no other one.
};

// The letters begin a word of the entry and may go on over the next ones: "otto m" fits "Otto Meyer". Accents and
// commas may be left out. A digit or a sign counts only at the entry's beginning, and nothing in a number that tells
// namesakes apart, as "(ID 130)" does. Where an entry is typed in full, those in which it only begins do not count.
std::optional<Meant> meant_by(std::string_view letters, const std::vector<std::string>& entries);

}  // namespace base::entries
