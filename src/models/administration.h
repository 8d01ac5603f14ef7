#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "base/dates.h"
#include "base/enums.h"

namespace models::administration {

enum class AdministrationStatus { Given, Refused, Omitted, Delayed };

constexpr auto table_of(AdministrationStatus) {
  using enum AdministrationStatus;
  using Row = base::enums::Row<AdministrationStatus>;
  return std::array{Row{Given, "Given", "Given"}, Row{Refused, "Refused", "Refused"},
                    Row{Omitted, "Omitted", "Omitted"}, Row{Delayed, "Delayed", "Delayed"}};
}
constexpr AdministrationStatus fallback_of(AdministrationStatus) { return AdministrationStatus::Given; }

// The wall clock, with the fraction of its second.
using Moment = date::local_time<std::chrono::nanoseconds>;

inline Moment this_moment() {
  return base::dates::now() + base::dates::now_utc().time_since_epoch() % std::chrono::seconds(1);
}

// The proof that a medicine was given, or why it was not.
struct MedicationAdministration {
  std::int64_t id = 0;
  std::int64_t medication_id = 0;
  std::int64_t patient_id = 0;
  Moment administered_at = this_moment();
  std::string administered_by;
  AdministrationStatus status = AdministrationStatus::Given;
  std::optional<std::string> notes;

  bool operator==(const MedicationAdministration&) const = default;
};

}  // namespace models::administration
