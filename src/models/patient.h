#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/dates.h"
#include "base/record.h"
#include "base/text.h"

namespace models::patient {

// One care recipient. An optional text is absent or a text, and an empty text is not an absent one.
struct Patient {
  std::int64_t id = 0;
  std::string first_name;
  std::string last_name;
  std::optional<std::string> middle_name;
  base::dates::Date birth_date = date::year(1970) / 1 / 1;
  std::string street;
  std::string street_number;
  std::string postal_code;
  std::string city;
  std::string insurance_id;
  std::string insurance_name;
  std::string insurance_company_id;  // IK number
  std::string care_level;            // as entered
  std::optional<std::string> health_billing;
  std::optional<std::string> health_billing_first_name;
  std::optional<std::string> health_billing_last_name;
  std::optional<std::string> health_billing_street;
  std::optional<std::string> health_billing_street_number;
  std::optional<std::string> health_billing_postal_code;
  std::optional<std::string> health_billing_city;
  std::optional<std::string> care_billing;
  std::optional<std::string> care_billing_first_name;
  std::optional<std::string> care_billing_last_name;
  std::optional<std::string> care_billing_street;
  std::optional<std::string> care_billing_street_number;
  std::optional<std::string> care_billing_postal_code;
  std::optional<std::string> care_billing_city;
  std::optional<std::string> invoice_recipient;
  std::optional<std::string> invoice_recipient_company;
  std::optional<std::string> invoice_recipient_first_name;
  std::optional<std::string> invoice_recipient_last_name;
  std::optional<std::string> invoice_recipient_street;
  std::optional<std::string> invoice_recipient_street_number;
  std::optional<std::string> invoice_recipient_postal_code;
  std::optional<std::string> invoice_recipient_city;
  std::optional<std::string> invoice_recipient_email;
  std::optional<std::string> diagnoses;
  std::optional<std::string> icd_10_codes;
  std::optional<std::string> allergies;
  std::optional<std::string> intolerances;
  std::optional<std::string> emergency_contact_name;
  std::optional<std::string> emergency_contact_phone;
  std::optional<std::string> emergency_contact_relation;
  std::optional<std::string> biography;
  std::string phone;
  std::string email;
  std::string notes;
  std::optional<double> relief_budget;  // euros, SGB XI § 45b
  std::optional<base::dates::Time> preferred_time_start;
  std::optional<base::dates::Time> preferred_time_end;
  std::string required_qualifications;  // separated by commas
  std::optional<std::string> sync_token;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  std::vector<std::string> required_qual_list() const { return base::text::listed(required_qualifications); }
  bool operator==(const Patient&) const = default;

  static constexpr const char* record_name = "Patient";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Patient::id),
                      field("first_name", &Patient::first_name),
                      field("last_name", &Patient::last_name),
                      field("middle_name", &Patient::middle_name),
                      field("birth_date", &Patient::birth_date),
                      field("street", &Patient::street),
                      field("street_number", &Patient::street_number),
                      field("postal_code", &Patient::postal_code),
                      field("city", &Patient::city),
                      field("insurance_id", &Patient::insurance_id),
                      field("insurance_name", &Patient::insurance_name),
                      field("insurance_company_id", &Patient::insurance_company_id),
                      field("care_level", &Patient::care_level),
                      field("health_billing", &Patient::health_billing),
                      field("health_billing_first_name", &Patient::health_billing_first_name),
                      field("health_billing_last_name", &Patient::health_billing_last_name),
                      field("health_billing_street", &Patient::health_billing_street),
                      field("health_billing_street_number", &Patient::health_billing_street_number),
                      field("health_billing_postal_code", &Patient::health_billing_postal_code),
                      field("health_billing_city", &Patient::health_billing_city),
                      field("care_billing", &Patient::care_billing),
                      field("care_billing_first_name", &Patient::care_billing_first_name),
                      field("care_billing_last_name", &Patient::care_billing_last_name),
                      field("care_billing_street", &Patient::care_billing_street),
                      field("care_billing_street_number", &Patient::care_billing_street_number),
                      field("care_billing_postal_code", &Patient::care_billing_postal_code),
                      field("care_billing_city", &Patient::care_billing_city),
                      field("invoice_recipient", &Patient::invoice_recipient),
                      field("invoice_recipient_company", &Patient::invoice_recipient_company),
                      field("invoice_recipient_first_name", &Patient::invoice_recipient_first_name),
                      field("invoice_recipient_last_name", &Patient::invoice_recipient_last_name),
                      field("invoice_recipient_street", &Patient::invoice_recipient_street),
                      field("invoice_recipient_street_number", &Patient::invoice_recipient_street_number),
                      field("invoice_recipient_postal_code", &Patient::invoice_recipient_postal_code),
                      field("invoice_recipient_city", &Patient::invoice_recipient_city),
                      field("invoice_recipient_email", &Patient::invoice_recipient_email),
                      field("diagnoses", &Patient::diagnoses),
                      field("icd_10_codes", &Patient::icd_10_codes),
                      field("allergies", &Patient::allergies),
                      field("intolerances", &Patient::intolerances),
                      field("emergency_contact_name", &Patient::emergency_contact_name),
                      field("emergency_contact_phone", &Patient::emergency_contact_phone),
                      field("emergency_contact_relation", &Patient::emergency_contact_relation),
                      field("biography", &Patient::biography),
                      field("phone", &Patient::phone),
                      field("email", &Patient::email),
                      field("notes", &Patient::notes),
                      field("relief_budget", &Patient::relief_budget),
                      field("preferred_time_start", &Patient::preferred_time_start),
                      field("preferred_time_end", &Patient::preferred_time_end),
                      field("required_qualifications", &Patient::required_qualifications),
                      field("sync_token", &Patient::sync_token),
                      field("created_at", &Patient::created_at),
                      field("updated_at", &Patient::updated_at)};
  }
};

// What a list shows of a patient: with thousands of them, the whole records would take four times as long to read. The
// dates and the budget stand here because they may be damaged, and a list must not hide that.
struct PatientSummary {
  std::int64_t id = 0;
  std::string first_name;
  std::string last_name;
  base::dates::Date birth_date = date::year(1970) / 1 / 1;
  std::string insurance_id;
  std::string insurance_name;
  std::string phone;
  std::optional<double> relief_budget;
  std::optional<std::string> sync_token;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  static constexpr const char* record_name = "PatientSummary";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &PatientSummary::id),
                      field("first_name", &PatientSummary::first_name),
                      field("last_name", &PatientSummary::last_name),
                      field("birth_date", &PatientSummary::birth_date),
                      field("insurance_id", &PatientSummary::insurance_id),
                      field("insurance_name", &PatientSummary::insurance_name),
                      field("phone", &PatientSummary::phone),
                      field("relief_budget", &PatientSummary::relief_budget),
                      field("sync_token", &PatientSummary::sync_token),
                      field("created_at", &PatientSummary::created_at),
                      field("updated_at", &PatientSummary::updated_at)};
  }
};

}  // namespace models::patient
