#include "db/sis_db.h"

#include "base/json.h"
#include "db/rows.h"

namespace db::sis_db {
namespace {

constexpr char newest_first[] = " ORDER BY assessment_date DESC, id DESC";

SISRecord row_to_record(const SQLite::Statement& row) {
  SISRecord record;
  base::for_each_field<SISRecord>([&]<class Value>(const base::Field<SISRecord, Value>& field) {
    const int column = column_named(row, field.name);
    if constexpr (std::same_as<Value, SISDimension>)
      record.*field.member = json_to_dim(value_at<std::string>(row, column));
    else
      record.*field.member = value_at<Value>(row, column);
  });
  return record;
}

}  // namespace

std::string dim_to_json(const SISDimension& topic) { return base::json::compact(base::json::write(topic)); }

SISDimension json_to_dim(const std::string& stored) {
  return base::json::parse_as<SISDimension>(stored).value_or(SISDimension{});
}

Result<SISDb> SISDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    SISDb store(take(open_connection(file)));
    std::string topic_columns;
    for (const auto& topic : models::sis::topics) topic_columns += fmt::format("    {} TEXT,\n", topic.key);
    store.connection_->exec(fmt::format(R"(CREATE TABLE IF NOT EXISTS sis_records (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    assessment_date TEXT NOT NULL,
{}    care_needs_level TEXT,
    care_plan TEXT,
    notes TEXT,
    recorded_at TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);
CREATE INDEX IF NOT EXISTS idx_sis_records_patient ON sis_records(patient_id, assessment_date);)",
                                        topic_columns));
    return store;
  });
}

Result<> SISDb::save(const SISRecord& record, const SISRecord& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    if (record.id != 0) expect_unchanged(take(get_by_id(record.id)), read);
    SQLite::Statement statement(
        *connection_, record.id == 0 ? insert_into("sis_records", columns_of<SISRecord>({"id"}))
                                     : update_by_id("sis_records", columns_of<SISRecord>({"id", "created_at"})));
    base::for_each_field<SISRecord>([&]<class Value>(const base::Field<SISRecord, Value>& field) {
      const int place = statement.getIndex(fmt::format(":{}", field.name).c_str());
      if (place == 0) return;
      if constexpr (std::same_as<Value, SISDimension>)
        db::bind(statement, place, dim_to_json(record.*field.member));
      else
        db::bind(statement, place, record.*field.member);
    });
    statement.exec();
    unless_changed.commit();
  });
}

Result<> SISDb::remove(std::int64_t id) {
  return attempt([&] { execute(*connection_, "DELETE FROM sis_records WHERE id = ?1", id); });
}

Result<std::optional<SISRecord>> SISDb::get_by_id(std::int64_t id) const {
  return attempt(
      [&] { return read_row(query(*connection_, "SELECT * FROM sis_records WHERE id = ?1", id), row_to_record); });
}

Result<std::vector<SISRecord>> SISDb::get_by_patient(std::int64_t patient_id) const {
  return get_latest_references_for_patient(patient_id, -1);
}

Result<std::vector<SISRecord>> SISDb::get_latest_references_for_patient(std::int64_t patient_id,
                                                                        std::int64_t limit) const {
  return attempt([&] {
    const std::string sql = fmt::format("SELECT * FROM sis_records WHERE patient_id = ?1{} LIMIT ?2", newest_first);
    return read_rows(query(*connection_, sql, patient_id, limit), row_to_record);
  });
}

Result<std::vector<SISRecord>> SISDb::get_all() const {
  return attempt([&] {
    return read_rows(query(*connection_, fmt::format("SELECT * FROM sis_records{}", newest_first)), row_to_record);
  });
}

}  // namespace db::sis_db
