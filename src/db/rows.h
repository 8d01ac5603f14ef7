#pragma once

#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/dates.h"
#include "db/database.h"

// For tables whose rows are read by hand, because some of their columns may hold anything.
namespace db {

// The value of a column, or another one in place of what cannot be read.
template <class Value>
Value value_or(const SQLite::Statement& row, int column, Value instead = {}) {
  return readable_value_at<Value>(row, column).value_or(std::move(instead));
}

template <class Read>
auto read_rows(SQLite::Statement rows, Read read) {
  std::vector<std::invoke_result_t<Read, const SQLite::Statement&>> records;
  while (rows.executeStep()) records.push_back(read(rows));
  return records;
}

template <class Read>
auto read_row(SQLite::Statement row, Read read) {
  return row.executeStep() ? std::optional(read(row)) : std::nullopt;
}

inline std::vector<std::int64_t> read_ids(SQLite::Statement rows) {
  return read_rows(std::move(rows), [](const SQLite::Statement& row) { return value_at<std::int64_t>(row, 0); });
}

// A time on the wall as any program may have written it: "2024-03-07 09:05", "07.03.2024 9.05",
// "2024-03-07T09:05+01:00". Its zone is passed over. Where no time of day can be read, it is noon.
using Moment = date::local_time<std::chrono::nanoseconds>;
std::optional<Moment> read_moment(std::string_view text);

}  // namespace db
