#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/dates.h"
#include "base/enums.h"
#include "base/record.h"

namespace models::report {

// The categories that are offered, the usual one first. The program's own alarms have one beside them.
inline constexpr std::array categories{"Allgemein", "Medizinisch", "Besonderheit", "Pflege", "Sonstiges"};
inline constexpr char alarm_category[] = "System-Alarm";

// What somebody wrote down about a patient, in their own words.
struct CareReport {
  std::int32_t id = 0;
  std::string patient_id;   // the number as text; the report outlives the patient
  std::string staff_id;     // names the author
  std::string report_date;  // a day, or a day and a time
  std::string report_text;
  std::string category = categories.front();

  bool operator==(const CareReport&) const = default;

  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &CareReport::id),
                      field("patient_id", &CareReport::patient_id),
                      field("staff_id", &CareReport::staff_id),
                      field("report_date", &CareReport::report_date),
                      field("report_text", &CareReport::report_text),
                      field("category", &CareReport::category)};
  }
};

// A report that was written to a file.
struct GeneratedReport {
  std::int64_t id = 0;
  std::string report_type;
  std::string format;
  std::string params_json;
  std::string file_path;
  std::int64_t file_size = 0;
  std::int64_t row_count = 0;
  base::dates::DateTime created_at;

  bool operator==(const GeneratedReport&) const = default;
};

enum class ReportType { BillingSummary, BudgetOverview, PatientCareOverview, ServiceCatalog };

constexpr auto table_of(ReportType) {
  using Row = base::enums::Row<ReportType>;
  using enum ReportType;
  return std::array{Row{BillingSummary, "billing", "BillingSummary", "Abrechnungsübersicht"},
                    Row{BudgetOverview, "budgets", "BudgetOverview", "Budgetübersicht"},
                    Row{PatientCareOverview, "patient", "PatientCareOverview", "Patienten-Pflegeübersicht"},
                    Row{ServiceCatalog, "services", "ServiceCatalog", "Leistungskatalog (Zeitraum)"}};
}

// Two kinds are of the whole service, whoever is chosen.
constexpr bool covers_everybody(ReportType type) {
  return type == ReportType::BudgetOverview || type == ReportType::ServiceCatalog;
}

enum class ReportFormat { Pdf, Csv };

// The code is the ending of the file's name.
constexpr auto table_of(ReportFormat) {
  using Row = base::enums::Row<ReportFormat>;
  return std::array{Row{ReportFormat::Pdf, "pdf", "Pdf", "PDF"}, Row{ReportFormat::Csv, "csv", "Csv", "CSV"}};
}

struct ReportParams {
  std::optional<std::int64_t> patient_id;  // none: all patients
  std::string date_from;                   // both days belong to the period; they are compared as texts
  std::string date_to;
  ReportFormat format = ReportFormat::Pdf;
  ReportType report_type = ReportType::BillingSummary;
};

// A titled table with a few lines under it.
struct ReportData {
  std::string title;
  std::string subtitle;
  std::string info;
  std::vector<std::string> headers;
  std::vector<std::vector<std::string>> rows;
  std::vector<std::string> summary;

  std::string csv_string() const;
};

}  // namespace models::report
