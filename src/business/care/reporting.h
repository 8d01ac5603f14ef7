#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>

#include "base/progress.h"
#include "base/result.h"
#include "models/report.h"

// The four management reports, and their way into a file.
namespace business::reporting {

using models::report::GeneratedReport;
using models::report::ReportData;
using models::report::ReportFormat;
using models::report::ReportParams;

struct ReportEngine {
  // Whole, or an error: what could not be read never looks like nothing to report.
  static base::Result<ReportData> generate(const ReportParams& params, const base::Progress& progress = {});

  // The size of the file. A PDF is one page, and ends after 42 rows.
  static base::Result<std::int64_t> export_to_file(const ReportData& report, ReportFormat format,
                                                   const std::filesystem::path& file);
  // Into the data folder, named after the title and the time. What comes back is the file's row for the history.
  static base::Result<GeneratedReport> export_to_data_folder(const ReportData& report, ReportFormat format,
                                                             base::dates::DateTime now);
};

// The report as the page shows it; a last row says how many more there are than `most_rows`.
std::string preview_text(const ReportData& report, std::size_t most_rows);

}  // namespace business::reporting
