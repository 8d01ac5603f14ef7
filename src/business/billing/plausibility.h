#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "models/care_service.h"
#include "models/patient.h"

// What an insurer would object to. Findings are hints for the office and never stop an invoice.
namespace business::plausibility {

struct PatientPlausibilityError {
  enum class Kind { InvalidCombination, MissingApproval, MissingCareLevel };

  Kind kind;
  std::string text;

  std::string to_message() const;
};

enum class ServiceWarningType { Duplicate, SgbConflict, WeeklyLimit, Duration, Qualification };

struct ServicePlausibilityWarning {
  std::string message;
  std::int64_t care_service_id;
  std::int64_t patient_id;
  ServiceWarningType warning_type;
  std::int64_t earlier_service_id = 0;  // the other half of a duplicate

  std::string to_message() const;
};

// What is wrong with billing that type of service under SGB V or SGB XI; empty where nothing is known against it.
std::string category_conflict(std::string_view service_type, std::string_view category);

// The care level as a number; 0 where its text is none.
std::uint8_t care_level_of(const models::patient::Patient& patient);

struct PlausibilityEngine {
  // The first thing that is wrong with the patient's billing centres and care level.
  static std::optional<PatientPlausibilityError> check_patient_billing(const models::patient::Patient& patient);
  // Rule by rule, each in the order of the services. No rule looks further than a service's own week.
  static std::vector<ServicePlausibilityWarning> check_services(
      const std::vector<models::care_service::CareService>& services);
};

}  // namespace business::plausibility
