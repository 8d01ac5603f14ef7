#include "db/name_search.h"

#include <sqlite3.h>

#include "base/text.h"
#include "models/person.h"

namespace db::name_search {

using models::person::letters;

void know_letters(SQLite::Database& connection) {
  const auto answer = [](sqlite3_context* context, int, sqlite3_value** column) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(*column));
    if (!text) return sqlite3_result_null(context);
    const std::string found = letters(text);
    sqlite3_result_text(context, found.data(), static_cast<int>(found.size()), SQLITE_TRANSIENT);
  };
  connection.createFunction("letters", 1, true, nullptr, answer, nullptr, nullptr, nullptr);
}

std::string pattern(const std::string& text) { return "%" + base::text::replace_all(letters(text), " ", "%") + "%"; }

}  // namespace db::name_search
