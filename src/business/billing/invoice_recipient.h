#pragma once

#include <string>

#include "models/patient.h"

namespace business::invoice_recipient {

// Where a patient's invoices go. Each part of the address is the patient's own unless another was entered, and the own
// house number stands behind no other street.
struct Recipient {
  std::string company;  // empty for the patient in person
  std::string street;   // with its number
  std::string postal_code;
  std::string city;
};

inline Recipient recipient_of(const models::patient::Patient& patient) {
  const auto either = [](const std::optional<std::string>& entered, const std::string& own) {
    return entered && !entered->empty() ? *entered : own;
  };
  const std::string street = either(patient.invoice_recipient_street, patient.street);
  const std::string number =
      either(patient.invoice_recipient_street_number, street == patient.street ? patient.street_number : std::string());
  return {patient.invoice_recipient_company.value_or(""), number.empty() ? street : street + " " + number,
          either(patient.invoice_recipient_postal_code, patient.postal_code),
          either(patient.invoice_recipient_city, patient.city)};
}

}  // namespace business::invoice_recipient
