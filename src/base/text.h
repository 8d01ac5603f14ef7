#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Texts are UTF-8; lengths and positions count characters, not bytes.
namespace base::text {

std::string_view trim(std::string_view text);
std::size_t length(std::string_view text);
std::string first(std::string_view text, std::size_t characters);
// The first character of a name; "?" where there is none.
inline std::string initial(std::string_view name) { return name.empty() ? "?" : first(name, 1); }

// Equal but for upper and lower case, in every script.
bool same_letters(std::string_view left, std::string_view right);
// The same, whatever blanks stand around the texts, and however many between two words.
bool same_words(std::string_view left, std::string_view right);
std::string lower(std::string_view text);
// "Nguyen" for "Nguyễn" and "Pawlowski" for "Pawłowski", whether an accent is a part of its letter or a character of
// its own.
std::string without_accents(std::string_view text);
// In small letters, each accent behind its letter and a character of its own.
std::string taken_apart(std::string_view text);

// The text as valid UTF-8, each unreadable byte replaced by U+FFFD.
std::string valid(std::string_view text);

std::vector<std::string> split(std::string_view text, char separator);
// What a text lists with commas or the like, each part trimmed, without the empty ones.
std::vector<std::string> listed(std::string_view text, char separator = ',');
std::string join(const std::vector<std::string>& parts, std::string_view separator);
// For a person to read, who is not told all of a long list: its first ten, with commas, and "…" for the others.
std::string first_ten(std::vector<std::string> parts);
std::string replace_all(std::string text, std::string_view from, std::string_view to);

// For the content of an element or an attribute in double quotes. Some formats want the apostrophe left as it is.
enum class Apostrophe { escaped, kept };
std::string escape_xml(std::string_view text, Apostrophe apostrophe = Apostrophe::escaped);

}  // namespace base::text
