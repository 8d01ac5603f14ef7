#include "db/database.h"

#include <atomic>

#include <fmt/format.h>
#include <sqlite3.h>

#include "base/text.h"
#include "data_dir.h"
#include "db/file_locks.h"
#include "db/restore_stamp.h"

namespace db {
namespace {

// Before anything can open a connection, tests and tools included.
const bool locks_last = (file_locks::outlast_other_readers(), true);

std::atomic<bool> live_has_begun = false;

}  // namespace

base::Error error_of(const std::exception& thrown) {
  if (const auto* failure = dynamic_cast<const base::Failure*>(&thrown)) return failure->error();
  if (const auto* refused = dynamic_cast<const SQLite::Exception*>(&thrown)) {
    // The one refusal that everybody meets, and that goes away by itself.
    const bool busy = (refused->getErrorCode() & 0xff) == SQLITE_BUSY;
    if (refused->getExtendedErrorCode() == SQLITE_CONSTRAINT_COMMITHOOK)
      return {"Inzwischen wurde eine Datensicherung wiederhergestellt.", SQLITE_CONSTRAINT_COMMITHOOK};
    return {busy ? fmt::format("Die Datenbank ist gerade gesperrt ({})", refused->what()) : refused->what(),
            refused->getExtendedErrorCode()};
  }
  return {thrown.what()};
}

Result<Connection> open_connection(const std::filesystem::path& file) {
  return attempt([&] {
    const bool is_live = file == data_dir::db_path();
    int flags = SQLite::OPEN_READWRITE | SQLite::OPEN_URI | SQLite::OPEN_NOMUTEX;
    if (!is_live || !live_has_begun) flags |= SQLite::OPEN_CREATE;
    auto connection = std::make_unique<SQLite::Database>(file.string(), flags);
    sqlite3_extended_result_codes(connection->getHandle(), 1);
    connection->setBusyTimeout(5000);
    connection->exec("PRAGMA foreign_keys = ON");
    // Long lists would otherwise be sorted in a temporary file, which takes longer and leaves patients on the disk.
    connection->exec("PRAGMA temp_store = MEMORY");
    if (is_live) restore_stamp::watch(*connection);
    return connection;
  });
}

void never_begin_live_anew() { live_has_begun = true; }

bool has_table(SQLite::Database& connection, const std::string& table) {
  return query(connection, "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?1", table).executeStep();
}

bool has_column(SQLite::Database& connection, const std::string& table, const std::string& column) {
  return query(connection, "SELECT 1 FROM pragma_table_info(?1) WHERE name = ?2 COLLATE NOCASE", table, column)
      .executeStep();
}

void add_missing_column(SQLite::Database& connection, const std::string& table, const std::string& declaration) {
  const std::string column = declaration.substr(0, declaration.find(' '));
  if (has_column(connection, table, column)) return;
  try {
    connection.exec("ALTER TABLE " + table + " ADD COLUMN " + declaration);
  } catch (const SQLite::Exception&) {
    // A program that was started at the same moment may have been faster.
    if (!has_column(connection, table, column)) throw;
  }
}

std::string trimmed(const std::string& column) { return "trim(" + column + ", char(9, 10, 13, 32, 160, 8239))"; }

void use_write_ahead_log(SQLite::Database& connection) { connection.tryExec("PRAGMA journal_mode = WAL"); }

int column_named(const SQLite::Statement& rows, const char* name) {
  for (int column = rows.getColumnCount() - 1; column >= 0; --column)
    if (sqlite3_stricmp(rows.getColumnName(column), name) == 0) return column;
  throw base::Failure({fmt::format("Spalte {} fehlt", name), SQLITE_ERROR});
}

std::string insert_into(const std::string& table, const std::vector<std::string>& columns) {
  return fmt::format("INSERT INTO {} ({}) VALUES (:{})", table, base::text::join(columns, ", "),
                     base::text::join(columns, ", :"));
}

std::string replace_into(const std::string& table, const std::vector<std::string>& columns) {
  return insert_into(table, columns).replace(0, 6, "INSERT OR REPLACE");
}

std::string update_by_id(const std::string& table, const std::vector<std::string>& columns) {
  std::string changes;
  for (const std::string& column : columns) changes += (changes.empty() ? "" : ", ") + column + " = :" + column;
  return fmt::format("UPDATE {} SET {} WHERE id = :id", table, changes);
}

namespace detail {

void expect_all_bound(const SQLite::Statement& statement, int bound) {
  const int places = statement.getBindParameterCount();
  if (bound == places) return;
  throw base::Failure({fmt::format("{} Werte für {} Plätze: {}", bound, places, statement.getQuery()), SQLITE_RANGE});
}

void refuse(const SQLite::Column& column, int place, const char* expected) {
  const std::string found = column.isNull() ? "NULL" : column.isBlob() ? "Binärdaten" : '"' + column.getString() + '"';
  throw base::Failure(
      {fmt::format("Spalte {} ({}): {} erwartet, {} gefunden", place, column.getName(), expected, found),
       SQLITE_MISMATCH});
}

std::string text_at(const SQLite::Statement& row, int column) {
  const SQLite::Column found = row.getColumn(column);
  if (!found.isText()) refuse(found, column, "Text");
  // Other programs store what they like, and GTK may end the process over bytes that are no UTF-8.
  return base::text::valid(found.getString());
}

}  // namespace detail
}  // namespace db
