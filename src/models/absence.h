#pragma once

#include <cstdint>
#include <string>

#include "base/dates.h"

namespace models::absence {

// Days on which a patient is away, the first and the last one included.
struct PatientAbsence {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  base::dates::Date from_date;
  base::dates::Date to_date;
  std::string reason;
  std::string note;

  bool operator==(const PatientAbsence&) const = default;
};

}  // namespace models::absence
