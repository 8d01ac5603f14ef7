#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/dates.h"

namespace models::vital_signs {

// What was measured at one moment; a value that is absent was not measured.
struct VitalSignReading {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::optional<std::int32_t> blood_pressure_systolic;  // mmHg
  std::optional<std::int32_t> blood_pressure_diastolic;
  std::optional<std::int32_t> heart_rate;         // beats a minute
  std::optional<double> temperature;              // °C
  std::optional<double> blood_sugar;              // mg/dL
  std::optional<std::int32_t> oxygen_saturation;  // percent
  std::optional<double> weight;                   // kg
  std::optional<std::int32_t> pain_level;         // 0 to 10
  std::string notes;
  base::dates::DateTime measured_at;
  base::dates::DateTime created_at;
  std::string recorded_by;

  bool operator==(const VitalSignReading&) const = default;

  // One text for each value that is out of its range.
  std::vector<std::string> abnormal_alerts() const;
};

}  // namespace models::vital_signs
