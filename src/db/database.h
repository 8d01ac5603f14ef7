#pragma once

#include <concepts>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include <SQLiteCpp/SQLiteCpp.h>

#include "base/dates.h"
#include "base/enums.h"
#include "base/record.h"
#include "base/result.h"
#include "db/helpers.h"

// What every store is made of: opening the file, reading and binding values, adding newer columns.
//
// A store's methods run inside `attempt`, where SQLite's exceptions, `take` and these functions may throw; the caller
// only ever sees a Result.
namespace db {

using base::Result;
using base::take;
using Connection = std::unique_ptr<SQLite::Database>;

// The database's own words and extended code, or what else was thrown.
base::Error error_of(const std::exception& thrown);

template <class Work>
auto attempt(Work&& work) {
  using Value = std::invoke_result_t<Work>;
  try {
    if constexpr (std::is_void_v<Value>) {
      work();
      return Result<>();
    } else {
      return Result<Value>(work());
    }
  } catch (const std::exception& thrown) {
    return Result<Value>(tl::unexpected<base::Error>(error_of(thrown)));
  }
}

// The one way to a connection: it creates a missing file, waits up to five seconds for a lock, and keeps foreign keys.
// A connection belongs to the thread that opened it.
Result<Connection> open_connection(const std::filesystem::path& file);

// For the program once it has opened its database. That may go while people work, as with a disk that is taken away. In
// an empty one in its place nobody would have to log in, and what they enter would be lost when the disk is back.
void never_begin_live_anew();

// Statements that belong together: all of them or, unless it is committed, none. It takes the write lock at once, since
// SQLite refuses to wait for it in a transaction that has read something.
class Transaction : public SQLite::Transaction {
 public:
  explicit Transaction(SQLite::Database& connection)
      : SQLite::Transaction(connection, SQLite::TransactionBehavior::IMMEDIATE) {}
};

bool has_table(SQLite::Database& connection, const std::string& table);
bool has_column(SQLite::Database& connection, const std::string& table, const std::string& column);
// "note TEXT" for a table that an older version made without it.
void add_missing_column(SQLite::Database& connection, const std::string& table, const std::string& declaration);
// In a SELECT, the column's text without blanks at its ends, which would keep equal codes and names apart.
std::string trimmed(const std::string& column);

// Lets readers and a writer work beside each other; the file keeps the setting. While somebody writes, a file without
// it stays as it is until the next opening.
void use_write_ahead_log(SQLite::Database& connection);

namespace detail {

// Throws when a place of the statement got no value: SQLite would silently store NULL.
void expect_all_bound(const SQLite::Statement& statement, int bound);
[[noreturn]] void refuse(const SQLite::Column& column, int place, const char* expected);
std::string text_at(const SQLite::Statement& row, int column);

}  // namespace detail

inline constexpr char deleted_meanwhile[] = "Dieser Eintrag wurde inzwischen gelöscht.";
inline constexpr char changed_meanwhile[] =
    "Dieser Eintrag wurde inzwischen anderswo geändert. Bitte öffnen Sie ihn neu, bevor Sie speichern.";

// For the transaction that stores what a form made of a record: ends the attempt where the stored record is gone, or is
// no longer the one that the form had read. One that was only saved again, with new times, is still the same.
template <class Record>
void expect_unchanged(const std::optional<Record>& stored, Record read) {
  if (!stored) throw base::Failure({deleted_meanwhile});
  if constexpr (requires { read.created_at; }) read.created_at = stored->created_at;
  if constexpr (requires { read.updated_at; }) read.updated_at = stored->updated_at;
  if (*stored != read) throw base::Failure({changed_meanwhile});
}

// The place of a column, whose name other programs may have spelt with other capitals.
int column_named(const SQLite::Statement& rows, const char* name);

// The value of a column, strictly: a value of another kind, or NULL where the type has no room for it, is an error.
template <class Value>
Value value_at(const SQLite::Statement& row, int column) {
  if constexpr (std::same_as<Value, std::optional<base::dates::Time>>) {
    // A time of day that cannot be read is no time; it must not hide the row.
    return row.isColumnNull(column) ? std::nullopt : base::dates::parse_time(detail::text_at(row, column));
  } else if constexpr (base::is_optional<Value>) {
    if (row.isColumnNull(column)) return std::nullopt;
    return value_at<typename Value::value_type>(row, column);
  } else if constexpr (std::same_as<Value, std::string>) {
    return detail::text_at(row, column);
  } else if constexpr (std::same_as<Value, base::dates::Date>) {
    return take(helpers::parse_date(column, detail::text_at(row, column)));
  } else if constexpr (std::same_as<Value, base::dates::DateTime>) {
    return take(helpers::parse_datetime(column, detail::text_at(row, column)));
  } else if constexpr (std::same_as<Value, base::dates::Time>) {
    if (const auto time = base::dates::parse_time(detail::text_at(row, column))) return *time;
    detail::refuse(row.getColumn(column), column, "Uhrzeit hh:mm");
  } else if constexpr (base::enums::Tabled<Value>) {
    if (const auto value = base::enums::from_code<Value>(detail::text_at(row, column))) return *value;
    detail::refuse(row.getColumn(column), column, "bekannter Wert");
  } else if constexpr (std::floating_point<Value>) {
    const SQLite::Column found = row.getColumn(column);
    if (!found.isFloat() && !found.isInteger()) detail::refuse(found, column, "Zahl");
    return static_cast<Value>(found.getDouble());
  } else {
    static_assert(std::integral<Value>, "this type is not stored yet");
    const SQLite::Column found = row.getColumn(column);
    if (!found.isInteger()) detail::refuse(found, column, "ganze Zahl");
    const std::int64_t number = found.getInt64();
    if constexpr (std::same_as<Value, bool>)
      return number != 0;
    else if (!std::in_range<Value>(number))
      detail::refuse(found, column, "kleinere Zahl");
    return static_cast<Value>(number);
  }
}

// The value of a column where an unreadable one counts as absent, NULL included.
template <class Value>
std::optional<Value> readable_value_at(const SQLite::Statement& row, int column) {
  try {
    return value_at<Value>(row, column);
  } catch (const base::Failure&) {
    return std::nullopt;
  }
}

// Binds a value in the form in which it is stored; an absent one is NULL.
template <class Value>
void bind(SQLite::Statement& statement, int place, const Value& value) {
  if constexpr (base::is_optional<Value>) {
    if (value)
      bind(statement, place, *value);
    else
      statement.bind(place);
  } else if constexpr (std::same_as<Value, std::nullopt_t>) {
    statement.bind(place);
  } else if constexpr (std::convertible_to<Value, std::string>) {
    statement.bind(place, std::string(value));
  } else if constexpr (base::enums::Tabled<Value>) {
    statement.bind(place, base::enums::row_of(value).code);
  } else if constexpr (std::floating_point<Value>) {
    statement.bind(place, static_cast<double>(value));
  } else if constexpr (std::integral<Value>) {
    statement.bind(place, static_cast<std::int64_t>(value));
  } else {
    statement.bind(place, base::dates::format(value));
  }
}

// A prepared statement with its values, ready to step.
template <class... Values>
SQLite::Statement query(SQLite::Database& connection, const std::string& sql, const Values&... values) {
  SQLite::Statement statement(connection, sql);
  int place = 0;
  (bind(statement, ++place, values), ...);
  detail::expect_all_bound(statement, place);
  return statement;
}

// Runs one writing statement; the number of rows that it changed.
template <class... Values>
int execute(SQLite::Database& connection, const std::string& sql, const Values&... values) {
  return query(connection, sql, values...).exec();
}

// Reads rows into described records. A column belongs to the field of its name, wherever it stands in the select.
template <base::Described Record>
class Reader {
 public:
  explicit Reader(SQLite::Statement& rows) : rows_(rows) {
    base::for_each_field<Record>([&](const auto& field) { columns_.push_back(column_named(rows, field.name)); });
  }

  Record read() const {
    Record record;
    std::size_t place = 0;
    base::for_each_field<Record>([&](const auto& field) {
      auto& member = record.*field.member;
      member = value_at<std::remove_reference_t<decltype(member)>>(rows_, columns_[place++]);
    });
    return record;
  }

 private:
  SQLite::Statement& rows_;
  std::vector<int> columns_;
};

template <base::Described Record>
std::vector<Record> read_all(SQLite::Statement rows) {
  const Reader<Record> reader(rows);
  std::vector<Record> records;
  while (rows.executeStep()) records.push_back(reader.read());
  return records;
}

template <base::Described Record>
std::optional<Record> read_first(SQLite::Statement rows) {
  if (!rows.executeStep()) return std::nullopt;
  return Reader<Record>(rows).read();
}

// The names of a record's fields, without those that a statement has no business with.
template <base::Described Record>
std::vector<std::string> columns_of(const std::set<std::string>& without = {}) {
  std::vector<std::string> names;
  base::for_each_field<Record>([&](const auto& field) {
    if (!without.contains(field.name)) names.push_back(field.name);
  });
  return names;
}

// "INSERT INTO table (city, …) VALUES (:city, …)" and "UPDATE table SET city = :city, … WHERE id = :id".
std::string insert_into(const std::string& table, const std::vector<std::string>& columns);
std::string update_by_id(const std::string& table, const std::vector<std::string>& columns);
// The same as an insert, in place of a row with the same key.
std::string replace_into(const std::string& table, const std::vector<std::string>& columns);

// Runs a statement whose parameters are named like fields, with the record's values; the number of changed rows.
template <base::Described Record>
int execute_with(SQLite::Database& connection, const std::string& sql, const Record& record) {
  SQLite::Statement statement(connection, sql);
  int bound = 0;
  base::for_each_field<Record>([&](const auto& field) {
    const int place = statement.getIndex((std::string(":") + field.name).c_str());
    if (place == 0) return;
    bind(statement, place, record.*field.member);
    ++bound;
  });
  detail::expect_all_bound(statement, bound);
  return statement.exec();
}

}  // namespace db
