#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>

#include "db/database.h"

namespace pipe_cleaner {

// The addresses of invented people end in it.
inline constexpr char mail_domain[] = "@example.org";

std::filesystem::path temporary_folder();

// A new folder for a throwaway database. It goes with this object, whatever it then holds.
class Sandbox {
 public:
  // In the temporary folder, called `prefix` and the time. The database file does not exist yet.
  static base::Result<Sandbox> create(const std::string& prefix);
  Sandbox(Sandbox&& other) noexcept : folder_(std::exchange(other.folder_, {})) {}
  ~Sandbox();

  const std::filesystem::path& folder() const { return folder_; }
  std::filesystem::path file() const { return folder_ / "kestrowandelin.db"; }
  // A new connection, without foreign keys. It throws like `take`.
  db::Connection db() const;

 private:
  explicit Sandbox(std::filesystem::path folder) : folder_(std::move(folder)) {}

  std::filesystem::path folder_;
};

// Six tables, simpler than the program's own: only the columns that the phases use, and no references.
base::Result<> init_schema(const std::filesystem::path& file);

// The phases judge by what they count afterwards, so none of the following tells why the database refused.

template <class... Values>
bool try_execute(SQLite::Database& connection, const std::string& sql, const Values&... values) {
  return db::attempt([&] { db::execute(connection, sql, values...); }).has_value();
}

// The first column of the first row.
template <class Value = std::int64_t, class... Values>
std::optional<Value> try_select(SQLite::Database& connection, const std::string& sql, const Values&... values) {
  const auto read = [&] {
    SQLite::Statement row = db::query(connection, sql, values...);
    return row.executeStep() ? db::value_at<std::optional<Value>>(row, 0) : std::nullopt;
  };
  return db::attempt(read).value_or(std::nullopt);
}

// 0 for a table that is not there.
std::int64_t count_rows(SQLite::Database& connection, const char* table);

std::string now_str();

// Each gives the new row's id. `number` makes a patient's insurance and address her own.
std::optional<std::int64_t> payer_insert(SQLite::Database& connection, const std::string& ik, const std::string& name);
std::optional<std::int64_t> staff_insert(SQLite::Database& connection, const std::string& first_name,
                                         const std::string& last_name, const std::string& email);
std::optional<std::int64_t> patient_insert(SQLite::Database& connection, const std::string& first_name,
                                           const std::string& last_name, std::int64_t number);
// Performed today; 0 where it was refused.
std::int64_t care_service_insert(SQLite::Database& connection, std::int64_t patient_id, std::int64_t staff_number,
                                 std::int32_t minutes);

}  // namespace pipe_cleaner
