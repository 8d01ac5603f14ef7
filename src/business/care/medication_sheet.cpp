#include "business/care/medication_sheet.h"

#include <algorithm>

#include <fmt/format.h>

#include "db/administration_db.h"
#include "db/medication_db.h"
#include "db/with_store.h"

namespace business::medication_sheet {
namespace {

using base::dates::Date;
using base::dates::DateTime;
using db::administration_db::AdministrationDb;
using models::administration::AdministrationStatus;
using models::administration::MedicationAdministration;
using models::administration::Moment;
using models::medication::Medication;

std::string describe(const Medication& medication, Date day) {
  const bool detailed = medication.strength || medication.route || medication.frequency;
  std::string text =
      detailed ? medication.structured_summary() : fmt::format("{} ({})", medication.name, medication.dosage);
  if (medication.valid_on(day)) return text;
  const auto& end = medication.end_date;
  if (end) text += fmt::format("  [bis {}]", base::dates::shown(base::dates::day_of(*end)));
  // An end that is still to come would, alone, read as if the medicine were to be given until then.
  if (!end || *end >= date::local_days(day)) text += "  [nicht aktiv]";
  return text;
}

date::local_days day_of(Moment moment) { return date::floor<date::days>(moment); }
// A night goes by the day on which it began.
date::local_days night_of(Moment moment) { return day_of(moment - day_slots.front().from); }

void mark(SheetRow& row, const MedicationAdministration& dose, DateTime now) {
  if (dose.medication_id != row.medication.id || dose.status != AdministrationStatus::Given) return;
  const auto slot = std::ranges::find_if(day_slots, [&](const DaySlot& known) { return dose.notes == known.word; });
  const auto period_of = slot == day_slots.end() - 1 ? night_of : day_of;
  if (period_of(dose.administered_at) != period_of(now)) return;
  if (slot == day_slots.end())
    row.given.fill(true);
  else
    row.given[static_cast<std::size_t>(slot - day_slots.begin())] = true;
}

}  // namespace

base::Result<std::vector<SheetRow>> sheet_of(std::int64_t patient_id, DateTime now) {
  return db::attempt([&] {
    const auto plan = base::take(db::with_store(&db::medication_db::MedicationDb::get_by_patient, patient_id));
    std::vector<MedicationAdministration> doses;
    for (auto day = night_of(now); day <= day_of(now); day += date::days(1))
      std::ranges::move(base::take(db::with_store(&AdministrationDb::get_for_patient_on_date, patient_id, Date(day))),
                        std::back_inserter(doses));
    std::vector<SheetRow> rows;
    for (const Medication& medication : plan) {
      rows.push_back({medication, describe(medication, Date(day_of(now)))});
      for (const MedicationAdministration& dose : doses) mark(rows.back(), dose, now);
    }
    return rows;
  });
}

bool has_turned(DateTime earlier, DateTime later) {
  return day_of(earlier) != day_of(later) || night_of(earlier) != night_of(later);
}

base::Result<> give(const Medication& medication, std::size_t slot, const std::string& given_by) {
  const MedicationAdministration dose{.medication_id = medication.id,
                                      .patient_id = medication.patient_id,
                                      .administered_by = given_by,
                                      .notes = day_slots.at(slot).word};
  return db::with_store(&AdministrationDb::insert, dose).map([](std::int64_t) {});
}

}  // namespace business::medication_sheet
