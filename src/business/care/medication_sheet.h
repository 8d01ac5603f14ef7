#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"
#include "models/medication.h"

// A patient's plan with what has been given on one day.
namespace business::medication_sheet {

struct DaySlot {
  const char* word;  // on the screen, and in the notes of a dose given for it
  std::chrono::hours from;
  std::chrono::hours until;
};

// In the order of a pattern such as "1-0-1-0".
inline constexpr std::array day_slots = {DaySlot{"Morgens", std::chrono::hours(6), std::chrono::hours(10)},
                                         DaySlot{"Mittags", std::chrono::hours(11), std::chrono::hours(14)},
                                         DaySlot{"Abends", std::chrono::hours(17), std::chrono::hours(20)},
                                         DaySlot{"Nachts", std::chrono::hours(21), std::chrono::hours(24)}};

struct SheetRow {
  models::medication::Medication medication;
  std::string description;
  std::array<bool, day_slots.size()> given{};
};

// The sheet as it stands at that time. The night does not end at midnight, but when the morning slot begins: its dose
// is given once, before midnight or after. Fails as a whole where the doses cannot be read: an open slot would ask for
// a second dose.
base::Result<std::vector<SheetRow>> sheet_of(std::int64_t patient_id, base::dates::DateTime now);
// Whether slots have opened again in between: those of the day at midnight, that of the night in the morning.
bool has_turned(base::dates::DateTime earlier, base::dates::DateTime later);

// Records that the dose of that slot has been given just now.
base::Result<> give(const models::medication::Medication& medication, std::size_t slot, const std::string& given_by);

}  // namespace business::medication_sheet
