#pragma once

#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::ti {

// How this installation reaches the telematics infrastructure.
struct TiConfig {
  std::string institution_id;
  std::string workplace_id;
  std::string telematik_id;
  std::string kim_endpoint;  // the gateway's address
  bool use_mock = true;

  bool operator==(const TiConfig&) const = default;

  static constexpr const char* record_name = "TiConfig";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("institution_id", &TiConfig::institution_id),
                      field("workplace_id", &TiConfig::workplace_id), field("telematik_id", &TiConfig::telematik_id),
                      field("kim_endpoint", &TiConfig::kim_endpoint), field("use_mock", &TiConfig::use_mock)};
  }
};

// What the insurer says about an insured person. Dates are texts, as they came.
struct VsdmData {
  std::string insurance_id;
  std::string insurance_name;
  std::string insurance_company_id;
  std::string patient_name;
  std::string birth_date;
  std::string status;
  std::string valid_from;
  std::string valid_until;
  std::string cost_unit;
  std::string care_level;
  std::string deductible;
  base::dates::DateTime queried_at;

  bool operator==(const VsdmData&) const = default;

  static constexpr const char* record_name = "VsdmData";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("insurance_id", &VsdmData::insurance_id),
                      field("insurance_name", &VsdmData::insurance_name),
                      field("insurance_company_id", &VsdmData::insurance_company_id),
                      field("patient_name", &VsdmData::patient_name),
                      field("birth_date", &VsdmData::birth_date),
                      field("status", &VsdmData::status),
                      field("valid_from", &VsdmData::valid_from),
                      field("valid_until", &VsdmData::valid_until),
                      field("cost_unit", &VsdmData::cost_unit),
                      field("care_level", &VsdmData::care_level),
                      field("deductible", &VsdmData::deductible),
                      field("queried_at", &VsdmData::queried_at)};
  }
};

// An electronic sick note.
struct EauRecord {
  std::string patient_insurance_id;
  std::string patient_name;
  std::string doctor_id;
  std::string doctor_name;
  std::string diagnosis;
  std::string sick_from;
  std::string sick_until;
  bool is_follow_up = false;
  bool is_children = false;
  std::string issued_at;
  std::string status;

  bool operator==(const EauRecord&) const = default;

  static constexpr const char* record_name = "EauRecord";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("patient_insurance_id", &EauRecord::patient_insurance_id),
                      field("patient_name", &EauRecord::patient_name),
                      field("doctor_id", &EauRecord::doctor_id),
                      field("doctor_name", &EauRecord::doctor_name),
                      field("diagnosis", &EauRecord::diagnosis),
                      field("sick_from", &EauRecord::sick_from),
                      field("sick_until", &EauRecord::sick_until),
                      field("is_follow_up", &EauRecord::is_follow_up),
                      field("is_children", &EauRecord::is_children),
                      field("issued_at", &EauRecord::issued_at),
                      field("status", &EauRecord::status)};
  }
};

// An electronic prescription.
struct ERezeptRecord {
  std::string prescription_id;
  std::string patient_insurance_id;
  std::string patient_name;
  std::string doctor_id;
  std::string doctor_name;
  std::string medication;  // may begin with its PZN: "02567012 — Ibuprofen 400 mg Tabletten"
  std::string dosage;
  std::string quantity;
  std::string issued_date;
  std::string valid_until;
  std::string status;
  std::string pharmacy;

  bool operator==(const ERezeptRecord&) const = default;

  static constexpr const char* record_name = "ERezeptRecord";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("prescription_id", &ERezeptRecord::prescription_id),
                      field("patient_insurance_id", &ERezeptRecord::patient_insurance_id),
                      field("patient_name", &ERezeptRecord::patient_name),
                      field("doctor_id", &ERezeptRecord::doctor_id),
                      field("doctor_name", &ERezeptRecord::doctor_name),
                      field("medication", &ERezeptRecord::medication),
                      field("dosage", &ERezeptRecord::dosage),
                      field("quantity", &ERezeptRecord::quantity),
                      field("issued_date", &ERezeptRecord::issued_date),
                      field("valid_until", &ERezeptRecord::valid_until),
                      field("status", &ERezeptRecord::status),
                      field("pharmacy", &ERezeptRecord::pharmacy)};
  }
};

}  // namespace models::ti
