#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "business/care/medication_timing.h"
#include "models/administration.h"
#include "models/medication.h"

// A patient's plan with what has been given on one day.
namespace business::medication_sheet {

using medication_timing::PerSlot;
using models::administration::MedicationAdministration;
using models::administration::Moment;
using models::medication::Medication;

using Doses = PerSlot<std::optional<MedicationAdministration>>;

struct SheetRow {
  Medication medication;
  std::string description, time;
  Doses given;
  std::optional<MedicationAdministration> last;

  // Whether both look the same.
  bool operator==(const SheetRow& other) const;
};

// The sheet as it stands at that time, with what is valid on that day first. Fails as a whole where the doses cannot be
// read: an open slot would ask for a second dose.
base::Result<std::vector<SheetRow>> sheet_of(std::int64_t patient_id, base::dates::DateTime now);

// Moves what is not valid on that day to the end, and keeps the order otherwise.
void put_valid_first(std::vector<Medication>& plan, base::dates::Date day);

// Which of a medicine's doses fill the slots as they stand at that time. One without a slot's word fills all.
Doses given_at(base::dates::DateTime now, const std::vector<MedicationAdministration>& doses);

// "zuletzt 28.12. 07:33", with the year where it is another one.
std::string last_given(const MedicationAdministration& dose, base::dates::Date today);

// "28.12.2026 07:33 von Elif Demir"
std::string when_and_by_whom(const MedicationAdministration& dose);

// Records that the dose of that slot has been given, with what the plan said about it. Refused where the medicine is
// not valid on the slot's day, and where somebody has recorded that dose already.
base::Result<> give(const Medication& medication, std::size_t slot, const std::string& given_by,
                    Moment now = models::administration::this_moment());

}  // namespace business::medication_sheet
