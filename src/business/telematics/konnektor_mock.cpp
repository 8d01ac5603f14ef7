#include "business/telematics/konnektor_mock.h"

#include <set>

#include "base/crypto.h"
#include "base/files.h"
#include "base/json.h"
#include "base/stamp.h"
#include "business/telematics/epa_fhir.h"
#include "business/telematics/patient_care.h"
#include "db/ti_db.h"
#include "db/with_store.h"
#include "models/person.h"

namespace business::konnektor_mock {
namespace {

namespace fs = std::filesystem;
namespace json = base::json;
using base::take;
using db::ti_db::log;
using db::ti_db::TiDb;
using json::Json;
using models::patient::Patient;

constexpr char simulation_mark[] = " (Simulation)";
constexpr char doctor_id[] = "999999900";
constexpr char doctor_name[] = "Dr. med. Muster";

std::string in_days(int days) { return base::dates::format(base::dates::days_after(base::dates::today(), days)); }

// Files a record under a new id. Ids sort by age, and nothing that somebody typed gets into a file's name.
Result<std::string> file_away(const fs::path& folder, const char* kind, Json record, const char* mark = "") {
  const std::string name = fmt::format("{}-{}-{}", kind, base::stamp::unique(), base::crypto::random_hex(2));
  record["id"] = name + mark;
  return base::prefixed(folder.string() + ": ", base::files::make_folder(folder).and_then([&] {
           return base::files::write(folder / (name + ".json"), json::pretty(record));
         }))
      .map([&] { return name + mark; });
}

void for_each_filed(const fs::path& folder, const std::function<void(const Json&)>& visit) {
  if (!fs::exists(folder)) return;
  const std::set<fs::path> files{fs::directory_iterator(folder), fs::directory_iterator()};
  for (const fs::path& file : files)
    if (file.extension() == ".json") visit(take(base::files::read(file).and_then(json::parse), file.string() + ": "));
}

}  // namespace

Result<> MockKonnektorAdapter::test_connection() const {
  log("connection_test", std::nullopt, "Simulation");
  return {};
}

Result<VsdmData> MockKonnektorAdapter::query_vsdm(std::int64_t patient_id) const {
  return patient_care::patient(patient_id).map([&](const Patient& patient) {
    const date::year year = base::dates::today().year();
    const VsdmData data{.insurance_id = patient.insurance_id,
                        .insurance_name = patient.insurance_name,
                        .insurance_company_id = patient.insurance_company_id,
                        .patient_name = models::person::full_name(patient),
                        .birth_date = base::dates::format(patient.birth_date),
                        .status = std::string("Mitglied") + simulation_mark,
                        .valid_from = base::dates::format(year / 1 / 1),
                        .valid_until = base::dates::format(year / 12 / 31),
                        .cost_unit = patient.insurance_name,
                        .care_level = patient.care_level,
                        .deductible = "nicht befreit",
                        .queried_at = base::dates::now()};
    // The gateway falls back on the same cache: what an insurer really said stays in it.
    const auto cached = db::with_store(&TiDb::get_vsdm_cache, data.insurance_id);
    if (cached && (!*cached || (*cached)->status.ends_with(simulation_mark)))
      static_cast<void>(db::with_store(&TiDb::save_vsdm_cache, data));
    log("VSDM", patient_id, std::to_string(patient_id));
    return data;
  });
}

Result<std::vector<EauRecord>> MockKonnektorAdapter::query_eau(std::int64_t patient_id) const {
  return patient_care::patient(patient_id).map([&](const Patient& patient) {
    log("eAU", patient_id, std::to_string(patient_id));
    return std::vector<EauRecord>{{.patient_insurance_id = patient.insurance_id,
                                   .patient_name = models::person::full_name(patient),
                                   .doctor_id = doctor_id,
                                   .doctor_name = doctor_name,
                                   .diagnosis = "J06.9 — Akute Infektion der oberen Atemwege",
                                   .sick_from = in_days(-2),
                                   .sick_until = in_days(5),
                                   .issued_at = in_days(-2),
                                   .status = std::string("übermittelt") + simulation_mark}};
  });
}

Result<std::vector<ERezeptRecord>> MockKonnektorAdapter::query_erezept(std::int64_t patient_id) const {
  return patient_care::patient(patient_id).map([&](const Patient& patient) {
    const auto sample = [&](const char* id, const char* medication, const char* dosage, const char* quantity) {
      return ERezeptRecord{.prescription_id = id,
                           .patient_insurance_id = patient.insurance_id,
                           .patient_name = models::person::full_name(patient),
                           .doctor_id = doctor_id,
                           .doctor_name = doctor_name,
                           .medication = medication,
                           .dosage = dosage,
                           .quantity = quantity,
                           .issued_date = in_days(-2),
                           .valid_until = in_days(26),
                           .status = std::string("offen") + simulation_mark};
    };
    log("eRezept", patient_id, std::to_string(patient_id));
    return std::vector{sample("160.000.000.000.001.01", "02567012 — Ibuprofen 400 mg Tabletten", "1-0-1", "20 Stück"),
                       sample("160.000.000.000.002.02", "00000017 — Ramipril 5 mg Tabletten", "1-0-0", "100 Stück")};
  });
}

Result<std::string> MockKonnektorAdapter::send_kim_message(const std::string& sender, const std::string& recipient,
                                                           const std::string& subject, const std::string& body) const {
  return file_away(messages_, "KIM",
                   {{"sender_telematik_id", sender},
                    {"recipient_telematik_id", recipient},
                    {"subject", subject},
                    {"body", body},
                    {"sent_at", base::dates::format(base::dates::now())}},
                   simulation_mark);
}

Result<std::string> MockKonnektorAdapter::send_kim_nursing_report(const std::string& sender,
                                                                  const std::string& recipient,
                                                                  std::int64_t patient_id) const {
  return patient_care::care_report(sender, recipient, patient_id).and_then([&](const kim::KimMessage& report) {
    return send_kim_message(sender, recipient, report.subject, report.body);
  });
}

Result<std::vector<KimMessage>> MockKonnektorAdapter::receive_kim_messages() const {
  return db::attempt([&] {
    std::vector<KimMessage> messages;
    for_each_filed(messages_, [&](const Json& filed) {
      messages.push_back({.id = json::text_of(filed, "id"),
                          .sender_telematik_id = json::text_of(filed, "sender_telematik_id"),
                          .recipient_telematik_id = json::text_of(filed, "recipient_telematik_id"),
                          .subject = json::text_of(filed, "subject"),
                          .body = json::text_of(filed, "body"),
                          .sent_at = json::text_of(filed, "sent_at")});
    });
    return messages;
  });
}

Result<std::string> MockKonnektorAdapter::upload_epa_document(const std::string& patient_id,
                                                              const std::string& document_type,
                                                              const std::string& content,
                                                              const Metadata& metadata) const {
  return epa_fhir::validate_size(content).and_then([&] {
    return file_away(documents_, "EPA",
                     {{"patient_id", patient_id},
                      {"document_type", document_type},
                      {"metadata", metadata},
                      {"uploaded_at", base::dates::format(base::dates::now())},
                      {"content_base64", base::crypto::base64_encode(content)}});
  });
}

Result<std::string> MockKonnektorAdapter::upload_epa_care_bundle(std::int64_t patient_id) const {
  return epa_fhir::build_procedure_bundle_json(patient_id).and_then([&](const epa_fhir::Document& bundle) {
    return upload_epa_document(std::to_string(patient_id), "Pflegebericht", bundle.content, bundle.metadata);
  });
}

Result<std::vector<EpaDocument>> MockKonnektorAdapter::query_epa_documents(const std::string& patient_id) const {
  return db::attempt([&] {
    std::vector<EpaDocument> documents;
    for_each_filed(documents_, [&](const Json& filed) {
      if (json::member(filed, "patient_id") != patient_id) return;
      EpaDocument document{.id = json::text_of(filed, "id"),
                           .patient_id = patient_id,
                           .document_type = json::text_of(filed, "document_type"),
                           .uploaded_at = json::text_of(filed, "uploaded_at")};
      document.content = take(base::crypto::base64_decode(json::text_of(filed, "content_base64")));
      document.metadata = json::member(filed, "metadata").get<Metadata>();
      documents.push_back(std::move(document));
    });
    return documents;
  });
}

}  // namespace business::konnektor_mock
