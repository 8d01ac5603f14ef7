#pragma once

#include <string>
#include <tuple>

#include "base/record.h"

namespace models::kim_contact {

// Somebody who can be reached by KIM mail.
struct KimContact {
  std::string telematik_id;  // "IK:" and its number for a payer from a file
  std::string name;
  std::string organization;
  std::string contact_type;  // "pflegedienst" or "krankenkasse"
  std::string kim_address;
  std::string ik_number;
  std::string domain_id;
  std::string verified_at;  // the day of the lookup or import

  bool operator==(const KimContact&) const = default;

  static constexpr const char* record_name = "KimContact";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{
        field("telematik_id", &KimContact::telematik_id), field("name", &KimContact::name),
        field("organization", &KimContact::organization), field("contact_type", &KimContact::contact_type),
        field("kim_address", &KimContact::kim_address),   field("ik_number", &KimContact::ik_number),
        field("domain_id", &KimContact::domain_id),       field("verified_at", &KimContact::verified_at)};
  }
};

}  // namespace models::kim_contact
