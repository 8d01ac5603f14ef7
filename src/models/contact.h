#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "base/dates.h"

namespace models::contact {

// The roles that are offered, the usual one first. Any other text is stored just as well.
inline constexpr std::array roles{"Angehörige", "Hausarzt", "Betreuer", "Apotheke", "Sonstiges"};

// Somebody to call about a patient.
struct PatientContact {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string contact_role = roles.front();
  std::string name;
  std::string phone;
  std::string email;
  std::string note;
  base::dates::DateTime created_at;

  bool operator==(const PatientContact&) const = default;
};

}  // namespace models::contact
