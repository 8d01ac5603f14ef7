#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "business/care/medication_timing.h"
#include "db/administration_db.h"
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

// The sheet as it stands at that time, with what is valid then first. Fails as a whole where the doses cannot be
// read: an open slot would ask for a second dose.
base::Result<std::vector<SheetRow>> sheet_of(std::int64_t patient_id, base::dates::DateTime now);

// Moves what is not valid on that day to the end, and keeps the order otherwise.
void put_valid_first(std::vector<Medication>& plan, base::dates::Date day);

// What the patient's plan has already on a new medicine's first day from today on: the same entry, or else one of the
// same medicine that is due together with it. Two nurses with one prescription at hand would plan, and give, each dose
// twice, and so would somebody who changes a dose at noon and lets the old one end today.
base::Result<std::optional<Medication>> planned_already(const Medication& entered, base::dates::Date first);

// The doses that decide what is open: those of the plan's whole interval, and at least the last one.
base::Result<std::vector<MedicationAdministration>> given_lately(const db::administration_db::AdministrationDb& store,
                                                                 const Medication& medication,
                                                                 base::dates::DateTime now);

// Whether the plan has doses on that day: "1x wöchentlich" has none on the six days after the last.
bool is_due_on(base::dates::Date day, const Medication& medication, const std::vector<MedicationAdministration>& doses);

// Which of a medicine's planned doses of a day have been given. Where the plan leaves open when that is, any dose
// settles one: that of its own slot, or else the first that is still open.
PerSlot<bool> settled_on(base::dates::Date day, const Medication& medication,
                         const std::vector<MedicationAdministration>& doses);

// "zuletzt 28.12. 07:33", with the year where it is another one, and with what was given where the plan was changed
// since: "…: Marcumar · 3 mg".
std::string last_given(const MedicationAdministration& dose, const Medication& medication, base::dates::Date today);

// What a press on a slot may stand for.
struct Meaning {
  std::string dose;          // "Gestern Abend", "Zusätzliche Gabe", or "✓ Heute Morgen" where it is stored already
  std::size_t slot = 0;      // in which it is stored
  std::string why_not = "";  // says why nothing is to be stored

  bool operator==(const Meaning&) const = default;
};

// On a planned dose that is open, and not more than two hours ahead, that alone. Else last evening's tick may have been
// forgotten, the hand may have slipped, or a colleague's tick went unseen: in the order of time, and behind them the
// additional dose. Only one where all would store the same.
base::Result<std::vector<Meaning>> meanings_of(const Medication& medication, std::size_t slot,
                                               base::dates::DateTime now);

// "28.12.2026 07:33 von Elif Demir"
std::string when_and_by_whom(const MedicationAdministration& dose);

// Among which meanings of a press one was chosen.
struct Chosen {
  std::vector<Meaning> offered;
  std::size_t pressed = 0;
  base::dates::DateTime at;
};

// Records that the dose of that slot has been given, with what the plan said about it. Refused where the medicine is
// not valid on the slot's day, and where somebody was quicker: with that dose, or with another one since the press,
// which no longer has the meanings that were offered.
base::Result<> give(const Medication& medication, std::size_t slot, const std::string& given_by,
                    Moment now = models::administration::this_moment(), const std::optional<Chosen>& chosen = {});

}  // namespace business::medication_sheet
