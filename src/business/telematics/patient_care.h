#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"
#include "business/telematics/kim.h"
#include "models/care_service.h"
#include "models/patient.h"

// What the back ends read about a patient before they send something.
namespace business::patient_care {

base::Result<models::patient::Patient> patient(std::int64_t id);

struct PatientCare {
  models::patient::Patient patient;
  std::vector<models::care_service::CareService> services;  // oldest first
};

// Services that cannot be read are an error: a document without them would say that none were delivered.
base::Result<PatientCare> load(std::int64_t id);

base::Result<kim::KimMessage> care_report(const std::string& sender, const std::string& recipient, std::int64_t id);

}  // namespace business::patient_care
