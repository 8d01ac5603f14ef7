#include "db/medication_db.h"

#include <sqlite3.h>

#include "base/text.h"
#include "db/rows.h"

namespace db::medication_db {
namespace {

using base::dates::DateTime;

std::string columns() { return "m." + base::text::join(columns_of<Medication>(), ", m."); }

std::string select_where(const std::string& condition) {
  return "SELECT " + columns() + " FROM medications m WHERE " + condition;
}

Medication row_to_medication(const SQLite::Statement& row) {
  using Text = std::optional<std::string>;
  const auto text = [&](int column) { return value_at<Text>(row, column).value_or(""); };
  // A day alone is its beginning: an end that was passed over would offer the medicine for ever.
  const auto moment = [&](int column) -> std::optional<DateTime> {
    if (row.isColumnNull(column)) return std::nullopt;
    if (const auto day = readable_value_at<base::dates::Date>(row, column)) return date::local_days(*day);
    if (const auto exact = readable_value_at<DateTime>(row, column)) return exact;  // of any year
    const auto read = read_moment(readable_value_at<std::string>(row, column).value_or(""));
    return read ? std::optional(date::floor<std::chrono::seconds>(*read)) : std::nullopt;
  };
  const auto stamp = [&](int column) { return moment(column).value_or(base::dates::now()); };
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::int64_t>(row, 1),
          .name = value_at<std::string>(row, 2),
          .dosage = text(3),
          .timing = text(4),
          .scheduled_time = value_at<std::optional<base::dates::Time>>(row, 5),
          .strength = value_at<Text>(row, 6),
          .route = value_at<Text>(row, 7),
          .frequency = value_at<Text>(row, 8),
          .prescriber = value_at<Text>(row, 9),
          .start_date = moment(10),
          .end_date = moment(11),
          .notes = text(12),
          .created_at = stamp(13),
          .updated_at = stamp(14)};
}

}  // namespace

Result<MedicationDb> MedicationDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    MedicationDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS medications (
                id INTEGER PRIMARY KEY AUTOINCREMENT,
                patient_id INTEGER NOT NULL,
                name TEXT NOT NULL,
                dosage TEXT,
                timing TEXT,
                scheduled_time TEXT,
                strength TEXT,
                route TEXT,
                frequency TEXT,
                prescriber TEXT,
                start_date TEXT,
                end_date TEXT,
                notes TEXT,
                created_at TEXT NOT NULL,
                updated_at TEXT NOT NULL,
                FOREIGN KEY(patient_id) REFERENCES patients(id)
            );
            CREATE INDEX IF NOT EXISTS idx_medications_patient ON medications(patient_id);)");
    for (const std::string column :
         {"scheduled_time", "strength", "route", "frequency", "prescriber", "start_date", "end_date"})
      add_missing_column(*store.connection_, "medications", column + " TEXT");
    return store;
  });
}

Result<std::int64_t> MedicationDb::insert(Medication medication) {
  return attempt([&] {
    medication.created_at = medication.updated_at = base::dates::now();
    execute_with(*connection_, insert_into("medications", columns_of<Medication>({"id"})), medication);
    return connection_->getLastInsertRowid();
  });
}

Result<> MedicationDb::update(Medication medication, const Medication& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    expect_unchanged(take(get_by_id(medication.id)), read);
    medication.updated_at = base::dates::now();
    execute_with(*connection_, update_by_id("medications", columns_of<Medication>({"id", "patient_id", "created_at"})),
                 medication);
    unless_changed.commit();
  });
}

Result<int> MedicationDb::remove(std::int64_t id) {
  auto removed = attempt([&] { return execute(*connection_, "DELETE FROM medications WHERE id = ?1", id); });
  if (!removed && removed.error().code == SQLITE_CONSTRAINT_FOREIGNKEY)
    removed.error().text =
        "Für dieses Medikament sind Gaben dokumentiert, die als Nachweis erhalten bleiben. "
        "Um es abzusetzen, tragen Sie unter „Bearbeiten“ ein Enddatum ein.";
  return removed;
}

Result<std::optional<Medication>> MedicationDb::get_by_id(std::int64_t id) const {
  return attempt([&] { return read_row(query(*connection_, select_where("id = ?1"), id), row_to_medication); });
}

Result<std::vector<Medication>> MedicationDb::get_by_patient(std::int64_t patient_id) const {
  return attempt([&] {
    const std::string sql = select_where("patient_id = ?1 ORDER BY COALESCE(scheduled_time, timing), name");
    return read_rows(query(*connection_, sql, patient_id), row_to_medication);
  });
}

Result<> MedicationDb::for_each(const Visit& visit) const {
  return attempt([&] {
    SQLite::Statement rows(*connection_,
                           "SELECT " + columns() +
                               ", p.first_name || ' ' || p.last_name "
                               "FROM patients p JOIN medications m ON m.patient_id = p.id "
                               "ORDER BY p.last_name, p.id, COALESCE(m.scheduled_time, m.timing), m.name");
    const int saved_at = column_named(rows, "updated_at");
    Result<> all_read;
    while (rows.executeStep()) {
      const auto read = attempt([&] {
        visit(row_to_medication(rows), value_at<std::string>(rows, base::field_count<Medication>),
              readable_value_at<std::string>(rows, saved_at).value_or(""));
      });
      if (!read) all_read = read;
    }
    take(all_read);
  });
}

}  // namespace db::medication_db
