#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "business/telematics/ti_abstraction.h"

// A patient's care as a document for the electronic patient record.
namespace business::epa_fhir {

inline constexpr std::size_t largest_document = 25 << 20;

// What holds for every document of the record: it is not empty, and not larger than that.
base::Result<> validate_size(std::string_view content);

struct Document {
  std::string content;
  ti_abstraction::Metadata metadata;
};

// The patient, the care level, and a care plan whose activities are the delivered services.
base::Result<Document> build_care_bundle_json(std::int64_t patient_id);
// What the simulation files instead: the patient, a composition, and a procedure for each service.
base::Result<Document> build_procedure_bundle_json(std::int64_t patient_id);

}  // namespace business::epa_fhir
