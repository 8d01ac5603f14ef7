#pragma once

#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

#include "data_dir.h"
#include "db/database.h"

namespace db::shift_db {

// One member on one shift of one day.
struct ShiftEntry {
  std::int64_t id = 0;
  std::int64_t staff_id = 0;
  std::string date;
  std::string shift_type;  // "frueh", "spaet" or "nacht"
  std::string notes;

  bool operator==(const ShiftEntry&) const = default;

  static constexpr const char* record_name = "ShiftEntry";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &ShiftEntry::id), field("staff_id", &ShiftEntry::staff_id),
                      field("date", &ShiftEntry::date), field("shift_type", &ShiftEntry::shift_type),
                      field("notes", &ShiftEntry::notes)};
  }
};

// The duty roster. Its entries outlive their members.
class ShiftDb {
 public:
  static Result<ShiftDb> open(const std::filesystem::path& file = data_dir::db_path());

  // An entry that is there already takes the new note, but only in place of the one that was seen.
  // Whoever left the service gets no shift. The number of changed rows.
  Result<int> upsert_shift(std::int64_t staff_id, base::dates::Date day, const std::string& shift_type,
                           const std::string& notes, const std::string& seen = "");
  // Both days belong to the range. By day and shift type, then as they were entered.
  Result<std::vector<ShiftEntry>> get_shifts_in_range(base::dates::Date first, base::dates::Date last) const;

 private:
  explicit ShiftDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::shift_db
