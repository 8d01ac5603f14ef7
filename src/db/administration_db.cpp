#include "db/administration_db.h"

#include "base/text.h"

namespace db::administration_db {
namespace {

using models::administration::AdministrationStatus;
using models::administration::Moment;

// "2024-03-01 08:30:15.125": an instant's form, without its letters.
std::string stored(Moment moment) {
  return base::text::replace_all(base::dates::format(base::dates::Instant(moment.time_since_epoch()), ""), "T", " ");
}

Moment read_moment(const std::string& text) {
  const auto read = base::dates::parse_instant(base::text::replace_all(text, " ", "T") + "Z");
  return read ? Moment(read->time_since_epoch()) : models::administration::this_moment();
}

}  // namespace

Result<AdministrationDb> AdministrationDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    AdministrationDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS medication_administrations (
                id INTEGER PRIMARY KEY AUTOINCREMENT,
                medication_id INTEGER NOT NULL,
                patient_id INTEGER NOT NULL,
                administered_at TEXT NOT NULL,
                administered_by TEXT NOT NULL,
                status TEXT NOT NULL,
                notes TEXT,
                FOREIGN KEY(medication_id) REFERENCES medications(id),
                FOREIGN KEY(patient_id) REFERENCES patients(id)
            );
            CREATE INDEX IF NOT EXISTS idx_administrations_patient
                ON medication_administrations(patient_id, administered_at);
            CREATE INDEX IF NOT EXISTS idx_administrations_medication ON medication_administrations(medication_id);)");
    return store;
  });
}

Result<std::int64_t> AdministrationDb::insert(const MedicationAdministration& administration) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO medication_administrations (medication_id, patient_id, administered_at, administered_by, "
            "status, notes) VALUES (?1, ?2, ?3, ?4, ?5, ?6)",
            administration.medication_id, administration.patient_id, stored(administration.administered_at),
            administration.administered_by, administration.status, administration.notes);
    return connection_->getLastInsertRowid();
  });
}

Result<std::vector<MedicationAdministration>> AdministrationDb::get_for_patient_on_date(std::int64_t patient_id,
                                                                                        base::dates::Date day) const {
  return attempt([&] {
    SQLite::Statement rows =
        query(*connection_,
              "SELECT id, medication_id, patient_id, administered_at, administered_by, status, notes "
              "FROM medication_administrations "
              "WHERE patient_id = ?1 AND administered_at >= ?2 AND administered_at < date(?2, '+1 day')",
              patient_id, day);
    std::vector<MedicationAdministration> records;
    while (rows.executeStep())
      records.push_back({.id = value_at<std::int64_t>(rows, 0),
                         .medication_id = value_at<std::int64_t>(rows, 1),
                         .patient_id = value_at<std::int64_t>(rows, 2),
                         .administered_at = read_moment(value_at<std::string>(rows, 3)),
                         .administered_by = value_at<std::string>(rows, 4),
                         .status = value_at<AdministrationStatus>(rows, 5),
                         .notes = value_at<std::optional<std::string>>(rows, 6)});
    return records;
  });
}

}  // namespace db::administration_db
