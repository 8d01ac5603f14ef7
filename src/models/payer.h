#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "base/dates.h"
#include "base/record.h"

namespace models::payer {

// Somebody who bears the cost of care (Kostenträger): an insurer or an aid office.
struct Payer {
  std::int64_t id = 0;
  std::string name;
  std::string ik_number;           // without blanks; two payers may share one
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

// How payers are recognised: an IK by its digits however they are grouped, a name whatever the case of its letters.
bool has_ik(const Payer& payer, std::string_view ik);
bool has_name(const Payer& payer, std::string_view name);

// The payer with that IK or that name. One with an IK goes before one without, then an active one before an inactive
// one, and then the IK before the name; of equals it is the one stored first, since one of the same name may have been
// received from a stranger.
const Payer* payer_with(const std::vector<Payer>& payers, std::string_view ik, std::string_view name);
// Who pays for a patient whose record has that IK and that insurer's name. Where no payer has the IK, an active one who
// pays the patient back goes first: an insurer's private branch often has the name of the statutory one, and no IK.
const Payer* payer_of(const std::vector<Payer>& payers, std::string_view ik, std::string_view name);

// Whose the IK is and whose the name, where those are payers but no payer has both.
struct Contradiction {
  const Payer* by_ik;
  const Payer* by_name;
};
std::optional<Contradiction> contradiction(const std::vector<Payer>& payers, std::string_view ik,
                                           std::string_view name);

// Whether the payer pays the patient back, who gets the invoices.
bool pays_the_patient(const Payer& payer);
// Whether a patient's "insurer" is "Selbstzahler": nobody else pays anything.
bool pays_alone(std::string_view insurance_name);

}  // namespace models::payer
