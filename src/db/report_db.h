#pragma once

#include <cstdint>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/report.h"

namespace db::report_db {

using models::report::CareReport;
using models::report::GeneratedReport;

// The care reports, and the history of exported report files; every list has the newest first.
class ReportDb {
 public:
  static Result<ReportDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Inserts when the id is 0. Else it replaces the one that was `read`, unless somebody else has changed it.
  Result<> save(const CareReport& report, const CareReport& read = {});
  Result<> remove(std::int32_t id);
  Result<std::optional<CareReport>> get_by_id(std::int64_t id) const;
  Result<std::vector<CareReport>> get_all() const;
  // What people wrote: a day of alarms would hide it.
  Result<std::vector<CareReport>> get_latest_for_patient(std::int64_t patient_id, std::int64_t limit) const;

  // The id of the new row.
  Result<std::int64_t> save_generated_report(const GeneratedReport& report);
  Result<std::vector<GeneratedReport>> get_generated_reports(std::int64_t limit) const;

 private:
  explicit ReportDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::report_db
