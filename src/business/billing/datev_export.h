#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/dates.h"
#include "models/invoice.h"
#include "models/patient.h"

// Invoices for the tax adviser, in DATEV's format EXTF 700.
namespace business::datev_export {

struct DatevSettings {
  std::string berater_nr = "0000000";
  std::string mandant_nr = "00000";
  std::string skr = "04";  // the chart of accounts
  std::string konto_sgb_xi = "4200";
  std::string konto_sgb_v = "4200";
  std::string konto_privat = "4200";

  // From the configuration, where a key is a member's name after "datev_". What is missing or unfit keeps its default.
  static DatevSettings read();
};

// The bytes of a ZIP file: the postings of the newest year, the accounts' labels, the debtors, and then the postings of
// each earlier year.
std::string export_datev_zip(std::vector<models::invoice::Invoice> invoices,
                             const std::vector<models::patient::Patient>& patients, const DatevSettings& settings,
                             base::dates::DateTime now);

// What Windows-1252 lacks becomes "?".
std::string cp1252_encode(std::string_view text);

}  // namespace business::datev_export
