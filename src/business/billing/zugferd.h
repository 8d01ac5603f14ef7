#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "business/billing/company.h"
#include "models/invoice.h"
#include "models/patient.h"

// The invoice for programs: a Cross Industry Invoice after EN 16931.
namespace business::zugferd {

using ZugferdSeller = company::Company;

struct ZugferdBuyer {
  std::string name;
  std::string street;
  std::string postal_code;
  std::string city;

  // An invoice outlives its patient; the buyer then has no address.
  static ZugferdBuyer of(const std::optional<models::patient::Patient>& patient);
};

// Without what XML has no way to write: one such byte in a name, and the recipient can read none of the invoice.
std::string xml_escape(std::string_view text);

// It asks for the invoice's total to the cent, also where the lines add up to another sum.
std::string build_cii_xml(const models::invoice::Invoice& invoice, const ZugferdSeller& seller,
                          const ZugferdBuyer& buyer);

}  // namespace business::zugferd
