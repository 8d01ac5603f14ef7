#include "business/telematics/patient_care.h"

#include "business/billing/company.h"
#include "db/care_service_db.h"
#include "db/patient_db.h"
#include "models/person.h"

namespace business::patient_care {

using base::Result;
using base::take;
using models::patient::Patient;

Result<Patient> patient(std::int64_t id) {
  return db::attempt([&] {
    const auto patients = take(db::patient_db::PatientDb::open(), "DB: ");
    const auto found = take(patients.get_by_id(id), "Patienten: ");
    if (!found) throw base::Failure({"Patient nicht gefunden."});
    return *found;
  });
}

Result<PatientCare> load(std::int64_t id) {
  return db::attempt([&] {
    PatientCare care{.patient = take(patient(id))};
    const auto services = take(db::care_service_db::CareServiceDb::open(), "DB: ");
    care.services = take(services.get_by_patient(id), "Leistungen: ");
    return care;
  });
}

Result<kim::KimMessage> care_report(const std::string& sender, const std::string& recipient, std::int64_t id) {
  return db::attempt([&] {
    const PatientCare care = take(load(id));
    const company::Company ours = take(company::read(), "Firmendaten: ");
    std::vector<kim::CareReportLine> lines;
    for (const auto& service : care.services)
      lines.push_back({base::dates::format(service.service_date), service.service_type, service.duration_minutes});
    auto report = kim::build_care_report_kim(
        sender, recipient, models::person::full_name(care.patient), care.patient.insurance_id, care.patient.care_level,
        care.patient.insurance_name, lines, ours.signature("Kestrowandelin — Ambulanter Pflegedienst"));
    report.sender.name = ours.name;
    return report;
  });
}

}  // namespace business::patient_care
