#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::payer {

// Somebody who bears the cost of care (Kostenträger): an insurer or an aid office.
struct Payer {
  std::int64_t id = 0;
  std::string name;
  std::string ik_number;           // as entered; two payers may share one
  std::string art = "gesetzlich";  // or "privat", "beihilfe"
  std::optional<std::string> address;
  std::optional<std::string> postal_code;
  std::optional<std::string> city;
  std::optional<std::string> contact_person;
  std::optional<std::string> contact_email;
  std::optional<std::string> contact_phone;
  std::optional<std::string> contract_number;
  std::optional<std::string> notes;
  std::optional<std::string> billing_address;  // of the billing office, where that is another
  std::optional<std::string> billing_postal_code;
  std::optional<std::string> billing_city;
  std::optional<std::string> agreement_terms;
  bool active = true;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  bool operator==(const Payer&) const = default;

  static constexpr const char* record_name = "Payer";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Payer::id),
                      field("name", &Payer::name),
                      field("ik_number", &Payer::ik_number),
                      field("art", &Payer::art),
                      field("address", &Payer::address),
                      field("postal_code", &Payer::postal_code),
                      field("city", &Payer::city),
                      field("contact_person", &Payer::contact_person),
                      field("contact_email", &Payer::contact_email),
                      field("contact_phone", &Payer::contact_phone),
                      field("contract_number", &Payer::contract_number),
                      field("notes", &Payer::notes),
                      field("billing_address", &Payer::billing_address),
                      field("billing_postal_code", &Payer::billing_postal_code),
                      field("billing_city", &Payer::billing_city),
                      field("agreement_terms", &Payer::agreement_terms),
                      field("active", &Payer::active),
                      field("created_at", &Payer::created_at),
                      field("updated_at", &Payer::updated_at)};
  }
};

}  // namespace models::payer
