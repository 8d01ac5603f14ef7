#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <nlohmann/json_fwd.hpp>

#include "base/result.h"

namespace business::data_export {

enum class EntityType {
  Patients,
  Staff,
  Payers,
  Invoices,
  Medications,
  Deployments,
  CareServices,
  SisRecords,
  WoundRecords,
  Prescriptions,
  Budgets,
  AuditLogs
};

enum class ExportFormat { Json, Csv };

class ExportFile;

// All that export and import know of one kind of records.
struct Kind {
  EntityType type;
  const char* label;
  const char* document_key;
  const char* csv_key;
  const char* error_prefix;
  const char* counted_as;
  void (*write)(ExportFile& output);
  base::Result<> (*check)(const nlohmann::ordered_json& record);
};

// In the order of `EntityType`, which is that of the export document.
extern const std::array<Kind, 12> kinds;

// Within the data folder.
inline constexpr char export_folder[] = "exports";

struct ExportResult {
  std::vector<std::string> files;
  std::vector<std::pair<std::string, std::size_t>> counts;  // by label

  std::string report() const;
};

class DataExporter {
 public:
  using OnProgress = std::function<void(const std::string& message, std::size_t step, std::size_t steps)>;

  // `path` is the JSON file, or the folder for the CSV files; a relative one lies in the data folder. Records pass
  // through a patient at a time where they are many, so the memory needed does not grow with the practice's years.
  static base::Result<ExportResult> export_selected(const std::vector<EntityType>& entities, ExportFormat format,
                                                    const std::string& path, const OnProgress& on_progress = {},
                                                    const std::stop_token& stop = {});

  // Where the export page writes to, now. Makes the folder.
  static std::string usual_path(ExportFormat format);
};

}  // namespace business::data_export
