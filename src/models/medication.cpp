#include "models/medication.h"

namespace models::medication {

std::string Medication::timing_display() const {
  if (scheduled_time) return base::dates::format(*scheduled_time);
  return timing.empty() ? "—" : timing;
}

std::string Medication::structured_summary() const {
  std::string summary = name;
  for (const auto* detail : {&strength, &route, &frequency}) {
    if (*detail && !(*detail)->empty()) summary += " · " + **detail;
  }
  return summary;
}

bool Medication::valid_on(base::dates::Date day) const {
  const date::local_days asked(day);
  return (!start_date || date::floor<date::days>(*start_date) <= asked) &&
         (!end_date || asked <= date::floor<date::days>(*end_date));
}

}  // namespace models::medication
