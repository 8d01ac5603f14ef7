#include "db/vital_signs_db.h"

#include "db/rows.h"

namespace db::vital_signs_db {
namespace {

const std::string columns =
    "patient_id, blood_pressure_systolic, blood_pressure_diastolic, heart_rate, temperature, blood_sugar, "
    "oxygen_saturation, weight, pain_level, notes, measured_at, created_at, recorded_by";

VitalSignReading row_to_reading(const SQLite::Statement& row) {
  using Whole = std::optional<std::int32_t>;
  using Decimal = std::optional<double>;
  const auto now = base::dates::now();
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::int64_t>(row, 1),
          .blood_pressure_systolic = value_at<Whole>(row, 2),
          .blood_pressure_diastolic = value_at<Whole>(row, 3),
          .heart_rate = value_at<Whole>(row, 4),
          .temperature = value_at<Decimal>(row, 5),
          .blood_sugar = value_at<Decimal>(row, 6),
          .oxygen_saturation = value_at<Whole>(row, 7),
          .weight = value_at<Decimal>(row, 8),
          .pain_level = value_at<Whole>(row, 9),
          .notes = value_or<std::string>(row, 10),
          .measured_at = value_or(row, 11, now),
          .created_at = value_or(row, 12, now),
          .recorded_by = value_or<std::string>(row, 13)};
}

}  // namespace

Result<VitalSignsDb> VitalSignsDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    VitalSignsDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS vital_signs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    blood_pressure_systolic INTEGER,
    blood_pressure_diastolic INTEGER,
    heart_rate INTEGER,
    temperature REAL,
    blood_sugar REAL,
    oxygen_saturation INTEGER,
    weight REAL,
    pain_level INTEGER,
    notes TEXT NOT NULL DEFAULT '',
    measured_at TEXT NOT NULL,
    created_at TEXT NOT NULL,
    recorded_by TEXT NOT NULL DEFAULT '',
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);
CREATE INDEX IF NOT EXISTS idx_vital_signs_patient ON vital_signs(patient_id, measured_at);)");
    for (const char* declaration : {"weight REAL", "pain_level INTEGER", "recorded_by TEXT NOT NULL DEFAULT ''"})
      add_missing_column(*store.connection_, "vital_signs", declaration);
    return store;
  });
}

Result<std::int64_t> VitalSignsDb::insert(const VitalSignReading& reading) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO vital_signs (" + columns + ") VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13)",
            reading.patient_id, reading.blood_pressure_systolic, reading.blood_pressure_diastolic, reading.heart_rate,
            reading.temperature, reading.blood_sugar, reading.oxygen_saturation, reading.weight, reading.pain_level,
            reading.notes, reading.measured_at, reading.created_at, reading.recorded_by);
    return connection_->getLastInsertRowid();
  });
}

Result<std::vector<VitalSignReading>> VitalSignsDb::get_by_patient(std::int64_t patient_id, std::int64_t limit) const {
  return attempt([&] {
    const std::string sql =
        "SELECT id, " + columns + " FROM vital_signs WHERE patient_id = ?1 ORDER BY measured_at DESC, id DESC LIMIT ?2";
    return read_rows(query(*connection_, sql, patient_id, limit), row_to_reading);
  });
}

}  // namespace db::vital_signs_db
