#include "db/wound_db.h"

#include "base/text.h"
#include "db/rows.h"

using base::dates::DateTime;

namespace db::wound_db {
namespace {

std::string select_wounds(const std::string& which) {
  return "SELECT " + base::text::join(columns_of<WoundRecord>(), ", ") + " FROM wound_records " + which +
         " ORDER BY recorded_at DESC, id DESC";
}

WoundRecord row_to_record(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::int64_t>(row, 1),
          .wound_type = value_at<std::string>(row, 2),
          .wound_location = value_at<std::string>(row, 3),
          .width_cm = value_at<float>(row, 4),
          .length_cm = value_at<float>(row, 5),
          .depth_cm = value_at<float>(row, 6),
          .wound_exudate = value_or<std::string>(row, 7),
          .wound_tissue_type = value_or<std::string>(row, 8),
          .photo_path = value_or<std::string>(row, 9),
          .assessment = value_or<std::string>(row, 10),
          .treatment = value_or<std::string>(row, 11),
          .healing_progress = value_or<std::string>(row, 12),
          .recorded_at = value_at<DateTime>(row, 13),
          .created_at = value_at<DateTime>(row, 14),
          .updated_at = value_at<DateTime>(row, 15),
          .photo_capture_date = base::dates::parse_datetime(value_or<std::string>(row, 16)),
          .photo_type = value_or<std::string>(row, 17),
          .photo_description = value_or<std::string>(row, 18),
          .area_cm2 = value_or<float>(row, 19),
          .estimated_volume_cm3 = value_or<float>(row, 20),
          .overlay_data = value_or<std::string>(row, 21)};
}

}  // namespace

Result<WoundDb> WoundDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    WoundDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS wound_records (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    wound_type TEXT NOT NULL,
    wound_location TEXT NOT NULL,
    width_cm REAL,
    length_cm REAL,
    depth_cm REAL,
    wound_exudate TEXT,
    wound_tissue_type TEXT,
    photo_path TEXT,
    assessment TEXT,
    treatment TEXT,
    healing_progress TEXT,
    recorded_at TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);
CREATE INDEX IF NOT EXISTS idx_wound_records_patient ON wound_records(patient_id, recorded_at);)");
    for (const char* declaration :
         {"photo_capture_date TEXT", "photo_type TEXT DEFAULT 'Standard'", "photo_description TEXT DEFAULT ''",
          "area_cm2 REAL DEFAULT 0.0", "estimated_volume_cm3 REAL DEFAULT 0.0", "overlay_data TEXT DEFAULT ''"})
      add_missing_column(*store.connection_, "wound_records", declaration);
    return store;
  });
}

Result<> WoundDb::save(const WoundRecord& record, const WoundRecord& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    if (record.id != 0) expect_unchanged(take(get_by_id(record.id)), read);
    const std::string sql = record.id == 0
                                ? insert_into("wound_records", columns_of<WoundRecord>({"id"}))
                                : update_by_id("wound_records", columns_of<WoundRecord>({"id", "created_at"}));
    // In this table no date is the empty text, and other installations receive it so.
    execute_with(*connection_, base::text::replace_all(sql, ":photo_capture_date", "ifnull(:photo_capture_date, '')"),
                 record);
    unless_changed.commit();
  });
}

Result<> WoundDb::remove(std::int64_t id) {
  return attempt([&] { execute(*connection_, "DELETE FROM wound_records WHERE id = ?1", id); });
}

Result<std::optional<WoundRecord>> WoundDb::get_by_id(std::int64_t id) const {
  return attempt([&] { return read_row(query(*connection_, select_wounds("WHERE id = ?1"), id), row_to_record); });
}

Result<std::vector<WoundRecord>> WoundDb::get_by_patient(std::int64_t patient_id) const {
  return attempt([&] {
    return read_rows(query(*connection_, select_wounds("WHERE patient_id = ?1"), patient_id), row_to_record);
  });
}

Result<std::vector<WoundRecord>> WoundDb::get_all() const {
  return attempt([&] { return read_rows(query(*connection_, select_wounds("")), row_to_record); });
}

}  // namespace db::wound_db
