#include "business/admin/data_export.h"

#include <algorithm>
#include <map>

#include <fmt/format.h>
#include <glib.h>

#include "base/csv.h"
#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "db/audit_db.h"
#include "db/budget_db.h"
#include "db/care_service_db.h"
#include "db/deployment_db.h"
#include "db/invoice_db.h"
#include "db/medication_db.h"
#include "db/patient_db.h"
#include "db/payer_db.h"
#include "db/prescription_db.h"
#include "db/sis_db.h"
#include "db/staff_db.h"
#include "db/with_store.h"
#include "db/wound_db.h"

namespace fs = std::filesystem;
using base::Result;
using base::take;
using db::patient_db::PatientDb;

namespace business::data_export {
namespace {

// `add_json` appends what `json::pretty(json::write(value))` gives, for a value whose lines begin with `margin`.
// Making a JSON value of each of two million records first would take longer than all the rest of the export.
void add_json(std::string& text, const std::string& value, std::string_view) {
  const auto needs_escape = [](unsigned char byte) { return byte < ' ' || byte == '"' || byte == '\\'; };
  if (std::ranges::any_of(value, needs_escape) || !g_utf8_validate_len(value.data(), value.size(), nullptr))
    text += base::json::compact(value);
  else
    text.append("\"").append(value).append("\"");
}

void add_json(std::string& text, const base::json::Json& value, std::string_view margin) {
  if (value.is_string()) return add_json(text, value.get_ref<const std::string&>(), margin);
  if (value.is_null())
    text += "null";
  else
    text += base::text::replace_all(base::json::pretty(value), "\n", margin);
}

template <class Value>
void add_json(std::string& text, const Value& value, std::string_view margin) {
  if constexpr (base::Described<Value>) {
    const std::string inner = std::string(margin) + "  ";
    char before = '{';
    base::for_each_field<Value>([&](const auto& field) {
      const auto& member = value.*field.member;
      if (field.absent == base::Absent::left_out && base::json::write(member).is_null()) return;
      text += std::exchange(before, ',');
      text.append(inner).append("\"").append(field.name).append("\": ");
      add_json(text, member, inner);
    });
    text.append(margin) += '}';
  } else if constexpr (std::signed_integral<Value>) {
    text += fmt::format_int(value).c_str();
  } else {
    add_json(text, base::json::write(value), margin);
  }
}

}  // namespace

// A file that is being written, kind after kind.
class ExportFile {
 public:
  ExportFile(ExportFormat format, fs::path draft, std::stop_token stop)
      : format_(format), draft_(std::move(draft)), stop_(std::move(stop)) {}

  static const char* not_written(ExportFormat format) {
    return format == ExportFormat::Json ? "Datei konnte nicht geschrieben werden: " : "CSV schreiben: ";
  }

  // The number of its records.
  std::size_t write(const Kind& kind) {
    kind_ = &kind;
    count_ = 0;
    kind.write(*this);
    if (format_ == ExportFormat::Json && count_ > 0) put("\n  ]");
    return count_;
  }

  template <class Value>
  Value loaded(Result<Value> result) const {
    return take(std::move(result), kind_->error_prefix);
  }

  template <class Record>
  void add(Result<std::vector<Record>> read) {
    const std::vector<Record> records = loaded(std::move(read));
    if (format_ == ExportFormat::Csv) return add_lines(base::csv::write(records), records.size());
    for (const Record& record : records) {
      constexpr std::string_view margin = "\n    ";
      put(count_++ == 0 ? fmt::format(",\n  \"{}\": [", kind_->document_key) : ",");
      add_json(waiting_.append(margin), record, margin);
    }
  }

  void put(std::string_view text) {
    waiting_ += text;
    if (waiting_.size() > 1 << 20) flush();
  }

  void flush() {
    if (stop_.stop_requested()) throw base::Failure({"Abgebrochen"});
    take(base::files::append(draft_, waiting_), not_written(format_));
    waiting_.clear();
  }

 private:
  // The line of names stands only before the first records.
  void add_lines(std::string_view lines, std::size_t records) {
    put(count_ == 0 ? lines : lines.substr(lines.find('\n') + 1));
    count_ += records;
  }

  ExportFormat format_;
  fs::path draft_;
  std::stop_token stop_;
  const Kind* kind_ = nullptr;
  std::size_t count_ = 0;
  std::string waiting_;
};

namespace {

template <auto method>
void all(ExportFile& output) {
  output.add(db::with_store(method));
}

template <class Store>
void by_patient(ExportFile& output) {
  const Store store = output.loaded(Store::open());
  const auto patients = db::with_store(&PatientDb::get_all<models::patient::PatientSummary>);
  for (const auto& patient : take(patients, "Patienten: ")) output.add(store.get_by_patient(patient.id));
}

void invoices(ExportFile& output) { output.add(db::with_store(&db::invoice_db::InvoiceDb::get_all, std::nullopt)); }
void audit_logs(ExportFile& output) { output.add(db::with_store(&db::audit_db::AuditDb::get_all, -1)); }

template <class Record>
Result<> is(const base::json::Json& record) {
  return base::json::read<Record>(record).map([](const Record&) {});
}

// One call of `export_selected`.
class Export {
 public:
  Export(ExportFormat format, std::size_t steps, DataExporter::OnProgress on_progress, std::stop_token stop)
      : format_(format), steps_(steps), on_progress_(std::move(on_progress)), stop_(std::move(stop)) {}

  ExportResult json(const std::vector<EntityType>& entities, const std::string& path) {
    std::map<EntityType, std::size_t> counts;
    write_file(path, [&](ExportFile& output) {
      output.put(fmt::format("{{\n  \"export_date\": \"{}\",\n  \"version\": \"1.0\"",
                             base::dates::format(base::dates::now())));
      for (const Kind& kind : kinds) {
        if (std::ranges::count(entities, kind.type) == 0) continue;
        report(fmt::format("{} laden…", kind.label), counts.size() + 1);
        counts[kind.type] = output.write(kind);
      }
      report("JSON serialisieren…", steps_);
      output.put("\n}");
    });
    ExportResult result{.files = {path}};
    for (const EntityType type : entities) result.counts.emplace_back(kind_of(type).label, counts[type]);
    return result;
  }

  ExportResult csv(const std::vector<EntityType>& entities, const std::string& path) {
    std::error_code missing;
    const fs::path folder = fs::is_directory(data_dir::folder() / path, missing) ? path : export_folder;
    take(base::files::make_folder(data_dir::folder() / folder), "Verzeichnis konnte nicht erstellt werden: ");
    const std::string stamp = base::dates::stamp(base::dates::now());
    ExportResult result;
    for (const EntityType type : entities) {
      const Kind& kind = kind_of(type);
      report(fmt::format("{} als CSV exportieren…", kind.label), result.files.size() + 1);
      const fs::path file = folder / fmt::format("{}_{}.csv", stamp, kind.csv_key);
      write_file(file, [&](ExportFile& output) { result.counts.emplace_back(kind.label, output.write(kind)); });
      result.files.push_back(file.string());
    }
    return result;
  }

  void report(const std::string& message, std::size_t step) const {
    if (on_progress_) on_progress_(message, step, steps_);
  }

 private:
  static const Kind& kind_of(EntityType type) { return kinds.at(static_cast<std::size_t>(type)); }

  void write_file(const fs::path& path, const std::function<void(ExportFile&)>& fill) const {
    const fs::path file = data_dir::folder() / path;
    base::files::remove_old_drafts(file.parent_path());
    // Which step an error comes from decides its first words. Those of the filling bring their own.
    const char* prefix = format_ == ExportFormat::Csv ? "CSV-Datei erstellen: " : ExportFile::not_written(format_);
    const Result<> written = base::files::write_with(file, [&](const fs::path& draft) {
      const Result<> filled = db::attempt([&] {
        ExportFile output(format_, draft, stop_);
        fill(output);
        output.flush();
      });
      prefix = filled ? ExportFile::not_written(format_) : "";
      return filled;
    });
    take(written, prefix);
  }

  ExportFormat format_;
  std::size_t steps_;
  DataExporter::OnProgress on_progress_;
  std::stop_token stop_;
};

}  // namespace

using enum EntityType;
const std::array<Kind, 12> kinds = {{
    {Patients, "Patienten", "patients", "patienten", "Patienten: ", "Patienten",
     all<&PatientDb::get_all<models::patient::Patient>>, is<models::patient::Patient>},
    {Staff, "Mitarbeiter", "staff", "mitarbeiter", "Mitarbeiter: ", "Mitarbeiter", all<&db::staff_db::StaffDb::get_all>,
     is<models::staff::StaffMember>},
    {Payers, "Kostenträger", "payers", "kostentraeger", "Kostenträger: ", "Kostenträger",
     all<&db::payer_db::PayerDb::get_all>, is<models::payer::Payer>},
    {Invoices, "Rechnungen", "invoices", "rechnungen", "Rechnungen: ", "Rechnungen", invoices,
     is<models::invoice::Invoice>},
    {Medications, "Medikamente", "medications", "medikamente", "Medikamente: ", "Medikamente",
     by_patient<db::medication_db::MedicationDb>, is<models::medication::Medication>},
    {Deployments, "Einsätze", "deployments", "einsaetze", "Einsätze: ", "Einsätze",
     all<&db::deployment_db::DeploymentDb::get_all>, is<models::deployment::Deployment>},
    {CareServices, "Pflegeleistungen", "care_services", "pflegeleistungen", "Pflegeleistungen: ", "Pflegeleistungen",
     by_patient<db::care_service_db::CareServiceDb>, is<models::care_service::CareService>},
    {SisRecords, "SIS-Dokumentation", "sis_records", "sis", "SIS: ", "SIS-Einträge", all<&db::sis_db::SISDb::get_all>,
     is<models::sis::SISRecord>},
    {WoundRecords, "Wunddokumentation", "wound_records", "wunden", "Wunden: ", "Wunddokumente",
     all<&db::wound_db::WoundDb::get_all>, is<models::wound::WoundRecord>},
    {Prescriptions, "Verordnungen", "prescriptions", "verordnungen", "Verordnungen: ", "Verordnungen",
     all<&db::prescription_db::PrescriptionDb::get_all>, is<models::prescription::Prescription>},
    {Budgets, "Budgets", "budgets", "budgets", "Budgets: ", "Budgets", all<&db::budget_db::BudgetDb::get_all_budgets>,
     is<models::budget::Budget>},
    {AuditLogs, "Audit-Logs", "audit_logs", "audit_logs", "Audit-Logs: ", "Audit-Logs", audit_logs,
     is<models::audit::AuditLog>},
}};

Result<ExportResult> DataExporter::export_selected(const std::vector<EntityType>& entities, ExportFormat format,
                                                   const std::string& path, const OnProgress& on_progress,
                                                   const std::stop_token& stop) {
  return db::attempt([&] {
    Export run(format, entities.size(), on_progress, stop);
    ExportResult result = format == ExportFormat::Json ? run.json(entities, path) : run.csv(entities, path);
    run.report("Export abgeschlossen.", entities.size());
    return result;
  });
}

std::string DataExporter::usual_path(ExportFormat format) {
  static_cast<void>(base::files::make_folder(data_dir::folder() / export_folder));  // the export says what is wrong
  if (format == ExportFormat::Csv) return export_folder;
  return fmt::format("{}/kestrowandelin_export_{}.json", export_folder, base::dates::stamp(base::dates::now()));
}

std::string ExportResult::report() const {
  std::string text = "Export erfolgreich!\n\nExportierte Datensätze:\n";
  for (const auto& [label, count] : counts) text += fmt::format("  • {}: {}\n", label, count);
  text += "\nDateien:\n";
  for (const std::string& file : files) text += fmt::format("  - {}\n", file);
  return text;
}

}  // namespace business::data_export
