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
  PerSlot<bool> planned{};  // also where the plan leaves open in which slots
  std::optional<MedicationAdministration> last;
  // What whoever gives it has to know: that days are left out, nothing is announced, or something was not heeded.
  std::optional<medication_timing::Understood> understood = {};
  std::int64_t id = medication.id;

  // Whether both look the same.
  bool operator==(const SheetRow& other) const;
};

// The sheet as it stands at that time, with what is valid on that day first. Fails as a whole where the doses cannot be
// read: an open slot would ask for a second dose.
base::Result<std::vector<SheetRow>> sheet_of(std::int64_t patient_id, base::dates::DateTime now);

// Moves what is not valid on that day to the end, and keeps the order otherwise.
void put_valid_first(std::vector<Medication>& plan, base::dates::Date day);

// The medicine of the patient's plan that is the same as a new one, from today on or from the new one's first day. Two
// nurses with one prescription at hand would plan, and give, each dose twice.
base::Result<std::optional<Medication>> planned_already(const Medication& entered, base::dates::Date today);

// Whether the plan has doses on that day: "1x wöchentlich" has none on the six days after the last.
bool is_due_on(base::dates::Date day, const Medication& medication, const std::vector<MedicationAdministration>& doses);

// Which of a medicine's planned doses of a day have been given. Where the plan leaves open when that is, any dose
// settles one: that of its own slot, or else the first that is still open.
PerSlot<bool> settled_on(base::dates::Date day, const Medication& medication,
                         const std::vector<MedicationAdministration>& doses);

// "zuletzt 28.12. 07:33", with the year where it is another one, and with what was given where the plan was changed
// since: "…: Marcumar · 3 mg".
std::string last_given(const MedicationAdministration& dose, const Medication& medication, base::dates::Date today);

// Before a dose is recorded under a slot, two things may have to be asked.
//
// Which dose it was: where the plan does not name that slot, these others of the same day are still open. Where it
// does, but the dose comes more than two hours before its slot, those before it are, and that itself stands behind
// them. Where the plan leaves open when that is, only the second is asked.
base::Result<std::vector<std::size_t>> other_open_doses(const Medication& medication, std::size_t slot,
                                                        base::dates::DateTime now);
// Whether it was that day's at all, and not the day before's: it comes more than two hours before its slot.
base::Result<bool> may_be_of_day_before(const Medication& medication, std::size_t slot, base::dates::DateTime now);

// The dose that another press may mean again: the last one, where the plan names doses but none is open on that day, or
// late since one before it. Else it is that slot's of the day before, whose tick went with the day, where that is less
// than ten hours old. Where the press comes long before its slot, it may be 20 hours old, and where the plan leaves
// open when that is, also of another slot.
base::Result<std::optional<MedicationAdministration>> given_already(const Medication& medication, std::size_t slot,
                                                                    base::dates::DateTime now);

// "28.12.2026 07:33 von Elif Demir"
std::string when_and_by_whom(const MedicationAdministration& dose);

// Records that the dose of that slot has been given, with what the plan said about it. Refused where the medicine is
// not valid on the slot's day, and where somebody has recorded that dose already.
base::Result<> give(const Medication& medication, std::size_t slot, const std::string& given_by,
                    Moment now = models::administration::this_moment());

}  // namespace business::medication_sheet
