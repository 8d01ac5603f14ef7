#include "business/care/medication_reminder.h"

#include <fmt/format.h>

#include "base/text.h"
#include "business/care/medication_sheet.h"
#include "db/medication_db.h"
#include "db/with_store.h"

namespace business::medication_reminder {
namespace {

using medication_sheet::day_slots;
using models::medication::Medication;
using namespace std::chrono_literals;

bool names_slot(const std::string& timing, std::size_t slot) {
  if (timing.find(day_slots[slot].word) != std::string::npos) return true;
  // "1x täglich" is taken in the morning too.
  if (slot == 0) return timing.starts_with('1') || timing.find("morgens") != std::string::npos;
  const auto pattern = base::text::split(timing, '-');
  return slot < pattern.size() && base::text::trim(pattern[slot]) == "1";
}

}  // namespace

std::optional<std::string> due_label(const Medication& medication, base::dates::DateTime now) {
  const auto day = date::floor<date::days>(now);
  if (!medication.valid_on(base::dates::Date(day))) return std::nullopt;
  const auto minute = date::floor<std::chrono::minutes>(now - day);
  if (medication.scheduled_time) {
    const auto scheduled = medication.scheduled_time->since_midnight;
    if (std::chrono::abs(minute - scheduled) > 15min) return std::nullopt;
    return base::dates::format(base::dates::Time{scheduled - scheduled % 15min});
  }
  for (std::size_t slot = 0; slot < day_slots.size(); ++slot) {
    const auto& [word, from, until] = day_slots[slot];
    if (from <= minute && minute < until && names_slot(medication.timing, slot)) return word;
  }
  return std::nullopt;
}

std::vector<DueMedication> find_due(base::dates::DateTime now) {
  std::vector<DueMedication> due;
  const auto examine = [&](const Medication& medication, const std::string& patient_name) {
    if (auto label = due_label(medication, now))
      due.push_back({patient_name, medication.name, medication.dosage, std::move(*label), medication.patient_id,
                     medication.id, medication.scheduled_time});
  };
  if (const auto read = db::with_store(&db::medication_db::MedicationDb::for_each, examine); !read)
    fmt::print(stderr, "[MedReminder] DB error: {}\n", read.error().text);
  return due;
}

std::optional<Notice> ReminderEngine::announce(const DueMedication& due, base::dates::Date day) {
  if (std::exchange(day_, day) != day) sent_.clear();
  if (!sent_.emplace(due.patient_id, due.medication_id, due.time_label).second) return std::nullopt;
  fmt::print(stderr, "[MedReminder] Desktop notification: {} — {} (Patient {}) um {}\n", due.medication_name,
             due.dosage, due.patient_id, due.time_label);
  return Notice{fmt::format("med-{}-{}", due.patient_id, due.medication_id),
                fmt::format("Medikament fällig: {}", due.medication_name),
                fmt::format("Patient: {}\nDosierung: {}\nZeit: {}", due.patient_name, due.dosage, due.time_label)};
}

}  // namespace business::medication_reminder
