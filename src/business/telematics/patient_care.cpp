#include "business/telematics/patient_care.h"

#include "db/care_service_db.h"
#include "db/patient_db.h"

namespace business::patient_care {

using base::prefixed;
using base::Result;
using base::take;
using models::patient::Patient;

Result<Patient> patient(std::int64_t id) {
  return db::attempt([&] {
    const auto patients = take(prefixed("DB: ", db::patient_db::PatientDb::open()));
    const auto found = take(prefixed("Patienten: ", patients.get_by_id(id)));
    if (!found) throw base::Failure({"Patient nicht gefunden."});
    return *found;
  });
}

std::string name_of(const Patient& patient) { return patient.first_name + " " + patient.last_name; }

Result<PatientCare> load(std::int64_t id) {
  return db::attempt([&] {
    PatientCare care{.patient = take(patient(id))};
    const auto services = take(prefixed("DB: ", db::care_service_db::CareServiceDb::open()));
    care.services = take(prefixed("Leistungen: ", services.get_by_patient(id)));
    return care;
  });
}

Result<kim::KimMessage> care_report(const std::string& sender, const std::string& recipient, std::int64_t id) {
  return load(id).map([&](const PatientCare& care) {
    std::vector<kim::CareReportLine> lines;
    for (const auto& service : care.services)
      lines.push_back({base::dates::format(service.service_date), service.service_type, service.duration_minutes});
    return kim::build_care_report_kim(sender, recipient, name_of(care.patient), care.patient.insurance_id,
                                      care.patient.care_level, care.patient.insurance_name, lines);
  });
}

}  // namespace business::patient_care
