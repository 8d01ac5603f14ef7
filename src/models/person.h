#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include <fmt/format.h>

#include "base/text.h"

// The name of a patient or a member of staff, from any record that has its two parts.
namespace models::person {

// "Eva Alt"
inline constexpr auto full_name = [](const auto& person) { return person.first_name + " " + person.last_name; };
// "Alt, Eva"
inline constexpr auto listed_name = [](const auto& person) { return person.last_name + ", " + person.first_name; };

// For comparing and finding names: the same for "Groß, Eva-Mia" and "GROSS  eva mia". Capitals make "SS" of "ß" and "I"
// of "ı", people type an accent for an apostrophe, and no German keyboard has the letters of "Şahin" or "Pawłowski".
inline std::string letters(std::string_view name) {
  std::string small = base::text::without_accents(base::text::lower(name));
  for (const auto& [letter, plain] : {std::pair("ß", "ss"), {"’", "'"}, {"´", "'"}, {"`", "'"}, {",", " "}, {"-", " "}})
    small = base::text::replace_all(small, letter, plain);
  return base::text::join(base::text::listed(small, ' '), " ");
}

// Of all patients, or of all members of staff, those who share their name with another one. Wherever somebody is known
// by the name alone, the number tells them apart.
class Namesakes {
 public:
  Namesakes() = default;
  // `name` is how the people are shown: they share what reads alike.
  template <class People, class Name = decltype(full_name)>
  explicit Namesakes(const People& people, const Name& name = full_name) {
    std::unordered_map<std::string, std::int64_t> bearers;
    for (const auto& person : people) {
      const auto [first, alone] = bearers.try_emplace(letters(name(person)), person.id);
      if (!alone) ids_.insert({first->second, person.id});
    }
  }

  // "Eva Alt (#7)", and the name as it is where nobody else has it.
  std::string told_apart(const std::string& name, std::int64_t id) const {
    return ids_.contains(id) ? fmt::format("{} (#{})", name, id) : name;
  }
  // Where the name ends in such a text, for those who must shorten it and keep the number.
  static std::size_t end_of_name(std::string_view told) {
    const std::size_t number = told.rfind(" (#");
    if (number == told.npos || !told.ends_with(')')) return told.size();
    return told.find_first_not_of("0123456789", number + 3) == told.size() - 1 ? number : told.size();
  }

 private:
  std::set<std::int64_t> ids_;
};

}  // namespace models::person
