#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"
#include "models/vital_signs.h"

namespace business::vital_signs {

using models::vital_signs::VitalSignReading;

// How the systolic pressure went from each reading to the next, measured by its range of 91 to 139.
struct Trend {
  std::size_t stable = 0;
  std::size_t improved = 0;
  std::size_t worsened = 0;

  bool operator==(const Trend&) const = default;
};

struct VitalSignsEngine {
  // Stores the reading as measured at this moment, and returns it so. One whose two pressures were swapped is refused.
  static base::Result<VitalSignReading> record_reading(VitalSignReading reading);
  // Leaves the alerts among the patient's care reports; nothing where there are none.
  static base::Result<> log_system_alarm(std::int64_t patient_id, const std::vector<std::string>& alerts);

  // The latest first.
  static base::Result<std::vector<VitalSignReading>> get_history(std::int64_t patient_id);
  // Over that many readings from the start of a history.
  static Trend trend_systolic(const std::vector<VitalSignReading>& history, std::size_t readings);

  // "RR 120/– mmHg | HF 72 bpm", and the same behind "12.12.2026 18:30 – ".
  static std::string format_values(const VitalSignReading& reading);
  static std::string format_summary(const VitalSignReading& reading);
  // The note and who measured, as far as there are any.
  static std::string format_remarks(const VitalSignReading& reading);
};

}  // namespace business::vital_signs
