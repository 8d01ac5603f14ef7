#include "db/report_db.h"

#include "db/rows.h"

namespace db::report_db {
namespace {

// What a person writes is dated by the day alone, an alarm to the second: within a day, the order of writing counts.
constexpr char newest_first[] = " ORDER BY substr(report_date, 1, 10) DESC, id DESC";

GeneratedReport row_to_generated_report(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .report_type = value_at<std::string>(row, 1),
          .format = value_at<std::string>(row, 2),
          .params_json = value_at<std::string>(row, 3),
          .file_path = value_at<std::string>(row, 4),
          .file_size = value_at<std::int64_t>(row, 5),
          .row_count = value_at<std::int64_t>(row, 6),
          .created_at = value_or<base::dates::DateTime>(row, 7)};
}

}  // namespace

Result<ReportDb> ReportDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    ReportDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS care_reports (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id TEXT NOT NULL DEFAULT '',
    staff_id TEXT NOT NULL DEFAULT '',
    report_date TEXT NOT NULL,
    report_text TEXT NOT NULL DEFAULT '',
    category TEXT NOT NULL DEFAULT 'Allgemein'
);
CREATE INDEX IF NOT EXISTS idx_care_reports_patient ON care_reports(patient_id, report_date);
CREATE TABLE IF NOT EXISTS generated_reports (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    report_type TEXT NOT NULL,
    format TEXT NOT NULL,
    params_json TEXT NOT NULL DEFAULT '{}',
    file_path TEXT NOT NULL,
    file_size INTEGER NOT NULL DEFAULT 0,
    row_count INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL
);)");
    return store;
  });
}

Result<> ReportDb::save(const CareReport& report, const CareReport& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    if (report.id != 0) expect_unchanged(take(get_by_id(report.id)), read);
    const auto columns = columns_of<CareReport>({"id"});
    execute_with(*connection_,
                 report.id == 0 ? insert_into("care_reports", columns) : update_by_id("care_reports", columns), report);
    unless_changed.commit();
  });
}

Result<> ReportDb::remove(std::int32_t id) {
  return attempt([&] { execute(*connection_, "DELETE FROM care_reports WHERE id = ?1", id); });
}

Result<std::optional<CareReport>> ReportDb::get_by_id(std::int64_t id) const {
  return attempt(
      [&] { return read_first<CareReport>(query(*connection_, "SELECT * FROM care_reports WHERE id = ?1", id)); });
}

Result<std::vector<CareReport>> ReportDb::get_all() const {
  return attempt([&] {
    return read_all<CareReport>(query(*connection_, std::string("SELECT * FROM care_reports") + newest_first));
  });
}

Result<std::vector<CareReport>> ReportDb::get_latest_for_patient(std::int64_t patient_id, std::int64_t limit) const {
  return attempt([&] {
    return read_all<CareReport>(query(
        *connection_,
        std::string("SELECT * FROM care_reports WHERE patient_id = ?1 AND category <> ?2") + newest_first + " LIMIT ?3",
        std::to_string(patient_id), models::report::alarm_category, limit));
  });
}

Result<std::int64_t> ReportDb::save_generated_report(const GeneratedReport& report) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO generated_reports (report_type, format, params_json, file_path, file_size, row_count, "
            "created_at) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
            report.report_type, report.format, report.params_json, report.file_path, report.file_size, report.row_count,
            report.created_at);
    return connection_->getLastInsertRowid();
  });
}

Result<std::vector<GeneratedReport>> ReportDb::get_generated_reports(std::int64_t limit) const {
  return attempt([&] {
    return read_rows(query(*connection_,
                           "SELECT id, report_type, format, params_json, file_path, file_size, row_count, created_at "
                           "FROM generated_reports ORDER BY created_at DESC, id DESC LIMIT ?1",
                           limit),
                     row_to_generated_report);
  });
}

}  // namespace db::report_db
