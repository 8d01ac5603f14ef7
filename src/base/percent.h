#pragma once

#include <string>
#include <string_view>

// Percent-encoding. Letters and digits of ASCII and "-._~" always stay; other bytes become "%" and two capitals.
namespace base::percent {

// For a segment of a path, a value of a query or a part of a mail link: "für Sie" is "f%C3%BCr%20Sie".
std::string encode(std::string_view text);

// A blank becomes a plus sign, as in a search: "f%C3%BCr+Sie".
std::string encode_with_plus(std::string_view text);

// Letters and numbers of every script stay: "für%20Sie".
std::string encode_keeping_letters(std::string_view text);

}  // namespace base::percent
