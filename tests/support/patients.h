#pragma once

#include <string>

#include "db/patient_db.h"

namespace support {

// A patient with the little that every one has.
inline models::patient::Patient patient(const std::string& last_name, const std::string& first_name = "Eva") {
  models::patient::Patient patient;
  patient.first_name = first_name;
  patient.last_name = last_name;
  patient.birth_date = *base::dates::parse_date("1950-03-07");
  patient.insurance_name = "AOK";
  patient.created_at = patient.updated_at = *base::dates::parse_datetime("2024-05-01 10:15:00");
  return patient;
}

// One with a text, a number or a time of its own in every field.
inline models::patient::Patient full_patient(const std::string& last_name) {
  models::patient::Patient full = patient("");
  base::for_each_field<models::patient::Patient>([&](const auto& field) {
    auto& value = full.*field.member;
    if constexpr (std::is_assignable_v<decltype(value), std::string>) value = std::string(field.name) + " 'ä'";
  });
  full.last_name = last_name;
  full.insurance_id = "A123456789";
  full.insurance_company_id = "109519005";
  full.relief_budget = 125.5;
  full.preferred_time_start = base::dates::parse_time("08:30");
  full.preferred_time_end = base::dates::parse_time("09:45");
  return full;
}

}  // namespace support
