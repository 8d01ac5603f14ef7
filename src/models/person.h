#pragma once

#include <string>

// The name of a patient or a member of staff, from any record that has its two parts.
namespace models::person {

// "Eva Alt"
inline constexpr auto full_name = [](const auto& person) { return person.first_name + " " + person.last_name; };
// "Alt, Eva"
inline constexpr auto listed_name = [](const auto& person) { return person.last_name + ", " + person.first_name; };

}  // namespace models::person
