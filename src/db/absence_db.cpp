#include "db/absence_db.h"

#include <fmt/format.h>

#include "db/rows.h"

using base::dates::Date;

namespace db::absence_db {
namespace {

const std::string select_absences = "SELECT id, patient_id, from_date, to_date, reason, note FROM patient_absences ";

PatientAbsence row_to_absence(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::int64_t>(row, 1),
          .from_date = value_or(row, 2, base::dates::today()),
          .to_date = value_or(row, 3, base::dates::today()),
          .reason = value_or<std::string>(row, 4),
          .note = value_or<std::string>(row, 5)};
}

}  // namespace

Result<AbsenceDb> AbsenceDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    AbsenceDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS patient_absences (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    from_date TEXT NOT NULL,
    to_date TEXT NOT NULL,
    reason TEXT DEFAULT '',
    note TEXT DEFAULT '',
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);)");
    return store;
  });
}

Result<std::vector<PatientAbsence>> AbsenceDb::get_by_patient(std::int64_t patient_id) const {
  return attempt([&] {
    return read_rows(
        query(*connection_, select_absences + "WHERE patient_id = ?1 ORDER BY from_date DESC, id DESC", patient_id),
        row_to_absence);
  });
}

Result<std::vector<PatientAbsence>> AbsenceDb::active_on(std::int64_t patient_id, Date day) const {
  return attempt([&] {
    return read_rows(query(*connection_, select_absences + "WHERE patient_id = ?1 AND ?2 BETWEEN from_date AND to_date",
                           patient_id, day),
                     row_to_absence);
  });
}

Result<std::vector<NamedAbsence>> AbsenceDb::all_active_on(Date day) const {
  return attempt([&] {
    static const std::string sql = fmt::format(R"(WITH RECURSIVE earlier(id, patient_id, from_date, to_date) AS (
          SELECT id, patient_id, from_date, to_date FROM patient_absences WHERE ?1 BETWEEN from_date AND to_date
          UNION SELECT earlier.id, later.patient_id, later.from_date, later.to_date
          FROM earlier JOIN patient_absences later ON {})
        SELECT a.id, a.patient_id, a.from_date, max(earlier.to_date), a.reason, a.note,
          p.first_name || ' ' || p.last_name
        FROM earlier JOIN patient_absences a ON a.id = earlier.id JOIN patients p ON p.id = a.patient_id
        GROUP BY a.id ORDER BY a.id)",
                                               goes_on);
    return read_rows(query(*connection_, sql, day), [](const SQLite::Statement& row) {
      return NamedAbsence{row_to_absence(row), value_at<std::string>(row, 6)};
    });
  });
}

Result<std::int64_t> AbsenceDb::insert(const PatientAbsence& absence) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO patient_absences (patient_id, from_date, to_date, reason, note) VALUES (?1, ?2, ?3, ?4, ?5)",
            absence.patient_id, absence.from_date, absence.to_date, absence.reason, absence.note);
    return connection_->getLastInsertRowid();
  });
}

Result<> AbsenceDb::remove(std::int64_t id) {
  return attempt([&] { execute(*connection_, "DELETE FROM patient_absences WHERE id = ?1", id); });
}

}  // namespace db::absence_db
