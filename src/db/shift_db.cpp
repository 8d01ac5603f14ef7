#include "db/shift_db.h"

namespace db::shift_db {

Result<ShiftDb> ShiftDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    ShiftDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS shifts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    staff_id INTEGER NOT NULL,
    date TEXT NOT NULL,
    shift_type TEXT NOT NULL,
    notes TEXT NOT NULL DEFAULT '',
    UNIQUE(staff_id, date, shift_type)
);
CREATE INDEX IF NOT EXISTS idx_shifts_date ON shifts(date);
CREATE INDEX IF NOT EXISTS idx_shifts_staff ON shifts(staff_id);)");
    return store;
  });
}

Result<int> ShiftDb::upsert_shift(std::int64_t staff_id, base::dates::Date day, const std::string& shift_type,
                                  const std::string& notes, const std::string& seen) {
  return attempt([&] {
    Transaction together(*connection_);
    if (!query(*connection_, "SELECT 1 FROM staff WHERE id = ?1 AND active <> 0", staff_id).executeStep())
      throw base::Failure({"Dieser Mitarbeiter ist nicht mehr aktiv."});
    const int written = execute(*connection_,
                                "INSERT INTO shifts (staff_id, date, shift_type, notes) VALUES (?1, ?2, ?3, ?4) "
                                "ON CONFLICT(staff_id, date, shift_type) DO UPDATE SET notes = ?4 "
                                "WHERE notes IN ('', ?4, ?5)",
                                staff_id, day, shift_type, notes, seen);
    if (written == 0) throw base::Failure({"Sie hat inzwischen anderswo eine andere Notiz bekommen."});
    together.commit();
    return written;
  });
}

Result<std::vector<ShiftEntry>> ShiftDb::get_shifts_in_range(base::dates::Date first, base::dates::Date last) const {
  return attempt([&] {
    return read_all<ShiftEntry>(
        query(*connection_,
              "SELECT id, staff_id, date, shift_type, iif(typeof(notes) = 'text', notes, '') AS notes FROM shifts "
              "WHERE date BETWEEN ?1 AND ?2 ORDER BY date, shift_type, id",
              first, last));
  });
}

}  // namespace db::shift_db
