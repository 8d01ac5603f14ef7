#pragma once

#include <string>

#include "db/database.h"

// Finding people by a part of their name. SQLite itself ignores the case of A to Z alone, and "özdemir" would find
// nobody.
namespace db::name_search {

// Lets the connection's statements say `letters(column) LIKE ?1`, where the value is a pattern.
void know_letters(SQLite::Database& connection);
// "%" and "_" in the text stand for any characters and any one. So does a blank: "Eva Vries" is "Eva Maria de Vries".
std::string pattern(const std::string& text);

// Both "Eva Klein" and "Klein, Eva" are found in it.
inline constexpr char name_in_either_order[] = "letters(first_name || ' ' || last_name || ' ' || first_name)";

}  // namespace db::name_search
