#include "business/care/medication_reminder.h"

#include <algorithm>

#include <fmt/format.h>
#include <sqlite3.h>

#include "business/care/medication_sheet.h"
#include "db/administration_db.h"
#include "db/medication_db.h"
#include "db/patient_db.h"
#include "db/with_store.h"

namespace business::medication_reminder {
namespace {

using base::dates::DateTime;
using db::administration_db::AdministrationDb;
using medication_timing::day_of;
using medication_timing::planned;
using models::medication::Medication;

// Desktops show few lines, so what decides about the dose comes first.
Notice notice_of(const Medication& medication, const std::string& patient_name, const std::string& label,
                 const std::string& last_given) {
  std::string body = fmt::format("Patient: {}\nDosierung: {}\nZeit: {}", patient_name, medication.dosage, label);
  if (!medication.timing.empty() && medication.timing != label) body += " · " + medication.timing;
  if (!last_given.empty()) body += "\n" + last_given;
  if (!medication.notes.empty()) body += "\nNotizen: " + medication.notes;
  if (const std::string how = medication.route_and_frequency(); !how.empty()) body += "\n" + how;
  return {fmt::format("med-{}-{}", medication.patient_id, medication.id),
          "Medikament fällig: " + medication.name_and_strength(), body};
}

}  // namespace

std::vector<Dose> due_doses(const Medication& medication, DateTime now, const Doses& announced) {
  std::vector<Dose> due;
  const auto windows = planned(medication);
  for (std::size_t slot = 0; slot < windows.size(); ++slot) {
    const Dose dose{day_of(slot, now), medication.id, slot};
    if (!windows[slot] || !medication_timing::is_taken_on(medication, dose.day)) continue;
    const auto time = medication_timing::since_day_began(slot, now);
    if (windows[slot]->contains(time) || (windows[slot]->from <= time && announced.contains(dose))) due.push_back(dose);
  }
  std::ranges::sort(due);  // last night's may still be open when the morning's begins, which is to replace its notice
  return due;
}

base::Result<std::vector<OpenDose>> find_due(DateTime now, const Doses& announced) {
  std::vector<OpenDose> open;
  const auto namesakes = db::with_store(&db::patient_db::PatientDb::namesakes).value_or(models::person::Namesakes());
  const auto examine = [&](const AdministrationDb& administrations, const Medication& medication,
                           const std::string& patient_name, const std::string& saved_at) {
    const auto due = due_doses(medication, now, announced);
    if (due.empty()) return;
    const auto today = base::dates::day_of(now);
    const auto given = base::take(medication_sheet::given_lately(administrations, medication, now));
    const auto windows = planned(medication);
    for (const Dose& dose : due) {
      if (!medication_sheet::is_due_on(dose.day, medication, given) ||
          medication_sheet::settled_on(dose.day, medication, given)[dose.slot])
        continue;
      const std::string& label = windows[dose.slot]->label;
      const auto notice = [&](const std::string& last_given) {
        return notice_of(medication, namesakes.told_apart(patient_name, medication.patient_id), label, last_given);
      };
      const Notice plain = notice("");
      open.push_back({dose, saved_at + plain.title + plain.body,
                      given.empty() ? plain : notice(medication_sheet::last_given(given.back(), medication, today)),
                      fmt::format("{} — {} (Patient {}) um {}", medication.name, medication.dosage,
                                  medication.patient_id, label)});
    }
  };
  const auto read = db::with_store<AdministrationDb>([&](const AdministrationDb& administrations) {
    return db::with_store(&db::medication_db::MedicationDb::for_each,
                          [&](const auto&... entry) { examine(administrations, entry...); });
  });
  if (read) return open;
  fmt::print(stderr, "[MedReminder] DB error: {}\n", read.error().text);
  if (read.error().code != SQLITE_MISMATCH) return tl::unexpected(read.error());
  return open;
}

Doses ReminderEngine::announced() const {
  Doses announced = announced_before_;
  for (const auto& [medicine, open] : shown_) announced.insert(open.dose);
  return announced;
}

std::vector<std::string> ReminderEngine::withdraw(const std::vector<OpenDose>& due) {
  std::map<Dose, const OpenDose*> still_due;
  for (const OpenDose& open : due) still_due.emplace(open.dose, &open);
  std::erase_if(announced_before_, [&](const Dose& dose) { return !still_due.contains(dose); });
  std::vector<std::string> withdrawn;
  std::erase_if(shown_, [&](const auto& shown) {
    const OpenDose& open = shown.second;
    const auto found = still_due.find(open.dose);
    if (found != still_due.end() && found->second->is_as_announced(open)) return false;
    withdrawn.push_back(open.notice.id);
    sent_.erase(open.dose);
    return found == still_due.end();  // the others stay due until they are announced anew, however late that is
  });
  return withdrawn;
}

std::optional<Notice> ReminderEngine::announce(const OpenDose& due) {
  if (!sent_.insert(due.dose).second) return std::nullopt;
  sent_.erase(sent_.begin(), sent_.lower_bound({.day = base::dates::days_after(due.dose.day, -1)}));
  shown_.insert_or_assign(due.dose.medication_id, due);
  announced_before_.erase(due.dose);  // from now on it ends with its notice, which a later dose may replace
  fmt::print(stderr, "[MedReminder] Desktop notification: {}\n", due.log_line);
  return due.notice;
}

}  // namespace business::medication_reminder
