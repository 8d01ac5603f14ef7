#include "business/telematics/fhir.h"

namespace business::fhir {

Json list_of(Json only) {
  Json list = Json::array();
  list.push_back(std::move(only));
  return list;
}

std::string patient_resource_id(const std::string& patient_id) { return "p-" + patient_id; }
Json subject(const std::string& patient_id) { return {{"reference", "Patient/" + patient_resource_id(patient_id)}}; }

Json composition(const std::string& type, const std::string& patient_id, const std::string& date, Json sections) {
  return {{"resourceType", "Composition"},  {"status", "final"}, {"type", {{"text", type}}},
          {"subject", subject(patient_id)}, {"date", date},      {"section", std::move(sections)}};
}

Json collection(std::vector<Json> resources, const std::string& timestamp, const std::string& profile) {
  Json bundle = {{"resourceType", "Bundle"}, {"type", "collection"}, {"timestamp", timestamp}};
  if (!profile.empty()) bundle["meta"] = {{"profile", list_of(profile)}};
  Json& entries = bundle["entry"] = Json::array();
  for (Json& resource : resources) entries.push_back({{"resource", std::move(resource)}});
  return base::json::sorted(std::move(bundle));
}

}  // namespace business::fhir
