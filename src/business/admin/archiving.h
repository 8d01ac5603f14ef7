#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/dates.h"
#include "base/progress.h"
#include "base/result.h"

namespace business::archiving {

struct RetentionInfo {
  std::string patient_name;
  std::int64_t patient_id = 0;
  std::optional<base::dates::Date> archived_on;  // of the newest archive
  std::optional<base::dates::Date> retention_until;
  bool within_retention = false;
  base::dates::DateTime created_at = {};  // since when there has been a record of her
};

// What a run over several patients wrote, and a line for each patient whom it could not archive.
struct ArchiveRun {
  std::vector<std::string> files;
  std::vector<std::string> errors;

  std::string error_report() const;
};

// Archive documents: one page each, in the data folder. There is no table of them. They are known by their names, and
// their retention begins with the time of their file.
class Archiver {
 public:
  // Both give the name of the new file. What does not fit on the page is left out.
  static base::Result<std::string> export_pdf(const std::string& name, const std::string& content);
  static base::Result<std::string> archive_patient_record(std::int64_t patient_id, const std::string& content);

  static ArchiveRun archive_selected(const std::vector<RetentionInfo>& patients, const base::Progress& progress = {});
  static base::Result<ArchiveRun> archive_all_patients(const base::Progress& progress = {});

  // Every patient, by last name.
  static base::Result<std::vector<RetentionInfo>> check_retention_status(
      base::dates::Date today = base::dates::today());
  // Deletes the files of those patients whose newest archive has expired; how many.
  static base::Result<std::size_t> purge_expired(base::dates::Date today = base::dates::today());
};

}  // namespace business::archiving
