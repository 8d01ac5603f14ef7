#include "business/telematics/epa_fhir.h"

#include "base/stamp.h"
#include "business/telematics/fhir.h"
#include "business/telematics/patient_care.h"

namespace business::epa_fhir {
namespace {

using base::Result;
using fhir::Json;
using fhir::list_of;
using models::care_service::CareService;
using patient_care::PatientCare;

constexpr char kvid_system[] = "http://fhir.de/sid/gkv/kvid-10";
constexpr char ops_system[] = "http://fhir.de/CodeSystem/bfarm/ops";
constexpr char bundle_profile[] = "http://hl7.org/fhir/R4/Bundle.html";

Json patient_resource(const models::patient::Patient& patient) {
  return {{"resourceType", "Patient"},
          {"id", fhir::patient_resource_id(std::to_string(patient.id))},
          {"identifier", list_of({{"system", kvid_system}, {"value", patient.insurance_id}})},
          {"name", list_of({{"family", patient.last_name}, {"given", list_of(patient.first_name)}})},
          {"birthDate", base::dates::format(patient.birth_date)}};
}

Json performed(const CareService& service) {
  const Json category = {{"system", "urn:kx:billing-category"}, {"code", service.billing_category}};
  return {{"status", "completed"},
          {"code", {{"coding", list_of(category)}, {"text", service.service_type}}},
          {"performedDateTime", base::dates::format(service.service_date)}};
}

Result<Document> document(std::vector<Json> resources, const std::string& patient_id, const std::string& now) {
  Document bundle{base::json::pretty(fhir::collection(std::move(resources), now)),
                  {{"mimeType", fhir::mime_type}, {"profile", bundle_profile}, {"patientId", patient_id}}};
  return validate_size(bundle.content).map([&] { return std::move(bundle); });
}

}  // namespace

Result<> validate_size(std::string_view content) {
  if (content.empty()) return base::fail("ePA-Dokument ist leer");
  if (content.size() > largest_document)
    return base::fail(fmt::format("ePA-Dokument überschreitet 25 MB ({} Bytes)", content.size()));
  return {};
}

Result<Document> build_care_bundle_json(std::int64_t patient_id) {
  return patient_care::load(patient_id).and_then([id = std::to_string(patient_id)](const PatientCare& care) {
    const std::string now = base::stamp::now();
    Json activities = Json::array();
    for (const CareService& service : care.services) {
      Json detail = performed(service);
      detail["quantity"] = {{"value", service.duration_minutes}, {"unit", "min"}};
      activities.push_back({{"detail", std::move(detail)}});
    }
    const Json care_level = {
        {"resourceType", "Observation"},
        {"id", "pg-" + id},
        {"status", "final"},
        {"code", {{"coding", list_of({{"system", ops_system}, {"code", "PG"}, {"display", "Pflegegrad"}})}}},
        {"subject", fhir::subject(id)},
        {"effectiveDateTime", now},
        {"valueString", care.patient.care_level}};
    const Json plan = {{"resourceType", "CarePlan"},
                       {"id", "cp-" + id},
                       {"status", "completed"},
                       {"intent", "record"},
                       {"subject", fhir::subject(id)},
                       {"created", now},
                       {"activity", std::move(activities)}};
    return document({patient_resource(care.patient), care_level, plan}, id, now);
  });
}

Result<Document> build_procedure_bundle_json(std::int64_t patient_id) {
  return patient_care::load(patient_id).and_then([id = std::to_string(patient_id)](const PatientCare& care) {
    const std::string now = base::stamp::now();
    std::vector<Json> resources{
        patient_resource(care.patient),
        fhir::composition("Pflegebericht", id, now, list_of({{"title", "Erbrachte Leistungen"}}))};
    for (const CareService& service : care.services) {
      Json& procedure = resources.emplace_back(performed(service));
      procedure["resourceType"] = "Procedure";
      procedure["subject"] = fhir::subject(id);
    }
    return document(std::move(resources), id, now);
  });
}

}  // namespace business::epa_fhir
