#pragma once

#include <string>
#include <string_view>
#include <vector>

#include <nlohmann/json_fwd.hpp>

#include "business/telematics/ti_abstraction.h"

// Medication on its way into the patient record and back: as a plan (eMP) or as a list (eML).
namespace business::medication_service {

using base::Result;
using ti_abstraction::KonnektorAdapter;

// An empty text is a value that is not given. Dates stay as they were written.
struct MedicationEntry {
  std::string name;
  std::string pzn;
  std::string dosage;
  std::string status;
  std::string from;
  std::string to;
  std::string prescriber;
  std::string note;

  // It has a name, and no PZN or one of eight digits.
  Result<> validate() const;
  nlohmann::ordered_json as_fhir() const;

  bool operator==(const MedicationEntry&) const = default;
};
using Entries = std::vector<MedicationEntry>;

MedicationEntry from_erezept(const models::ti::ERezeptRecord& prescription);

// Entries as people edit them, one a line: "PZN | Name | Dosierung | Status | von | bis | Arzt". Lines that are blank
// or begin with "#" are passed over. In a written line, a field's own bars are slashes and its line breaks blanks.
Result<Entries> parse_entries(std::string_view lines);
std::string write_entries(const Entries& entries);
// The lines as they are, and below them the entries whose PZN and dosage do not stand there; without a PZN, the name.
std::string add_entries(std::string_view lines, const Entries& entries);

enum class Kind { plan, list };
Result<nlohmann::ordered_json> build_bundle(const std::string& patient_id, const Entries& entries, Kind kind);
Result<Entries> parse_epa_document(std::string_view content);

// Both give the id of the new document. The number may be the insurance number, too; a stored patient's documents are
// filed under his own.
Result<std::string> upload_plan(const KonnektorAdapter& adapter, const std::string& number, const Entries& entries);
Result<std::string> upload_list(const KonnektorAdapter& adapter, const std::string& number, const Entries& entries);

// The entries of the patient's prescriptions, or of the newest plan or list in the record. None at all is an error, and
// so are those of another stored patient or another insurance number.
Result<Entries> load_prescribed(const KonnektorAdapter& adapter, std::int64_t patient_id);
Result<Entries> load_latest(const KonnektorAdapter& adapter, const std::string& number);

}  // namespace business::medication_service
