#pragma once

#include <string>

#include "base/result.h"

namespace business::company {

// In place of a company's name, where none is stored.
inline constexpr char program[] = "Kestrowandelin";

// Why nothing that it sends asks for value added tax.
inline constexpr char tax_exemption[] = "Steuerfreie Umsätze nach § 4 Nr. 16 UStG";

// The care service itself, as it stands on everything that it sends. A member's key is its name after "company_".
struct Company {
  std::string name;  // never empty
  std::string street;
  std::string street_number;
  std::string postal_code;
  std::string city;
  std::string phone;
  std::string email;
  std::string website;
  std::string account_holder;
  std::string iban;
  std::string bic;
  std::string bank_name;
  std::string tax_id;
  std::string care_institution_id;

  // The street and, where there is one, the number.
  std::string street_line() const { return street_number.empty() ? street : street + " " + street_number; }
  // Whose name the bank knows the account by.
  const std::string& payee() const { return account_holder.empty() ? name : account_holder; }
  // The last line of what it writes; `unnamed` where no name is stored.
  std::string signature(const char* unnamed) const { return name == program ? unnamed : name; }
  // As the footer of every sheet names it.
  std::string sender_line() const { return name + " - " + street_line() + " - " + postal_code + " " + city; }
};

// What the settings page stored; where that is empty, what older versions kept in the configuration. A company without
// a name has the program's.
base::Result<Company> read();

}  // namespace business::company
