#pragma once

#include <string>
#include <vector>

#include "base/json.h"

// What the FHIR R4 documents of this program have in common.
namespace business::fhir {

using base::json::Json;

inline constexpr char mime_type[] = "application/fhir+json";

Json list_of(Json only);
// How the resources of a bundle call the patient, and how they refer to him or her.
std::string patient_resource_id(const std::string& patient_id);
Json subject(const std::string& patient_id);

Json composition(const std::string& type, const std::string& patient_id, const std::string& date, Json sections);
// A Bundle of the type "collection", its members in the order of their names. An empty profile is left out.
Json collection(std::vector<Json> resources, const std::string& timestamp, const std::string& profile = "");

}  // namespace business::fhir
