#include "business/care/medication_sheet.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "db/administration_db.h"
#include "db/medication_db.h"
#include "db/with_store.h"

namespace business::medication_sheet {
namespace {

using base::dates::Date;
using base::dates::DateTime;
using db::administration_db::AdministrationDb;
using medication_timing::day_of;
using medication_timing::day_slots;

DateTime second_of(Moment moment) { return date::floor<std::chrono::seconds>(moment); }

std::string describe(const SheetRow& row, Date today) {
  const Medication& medication = row.medication;
  std::string text = medication.structured_summary() + medication.validity_marks(today);
  if (!medication.notes.empty()) text += "\nNotizen: " + medication.notes;
  if (row.last) text += "\n" + last_given(*row.last, medication, today);
  return text;
}

// What the plan said when the dose was given: it may be another one tomorrow.
std::string as_planned(const char* slot, const Medication& medication) {
  std::string text = fmt::format("{} · {}", slot, medication.structured_summary());
  if (medication.scheduled_time || !medication.timing.empty()) text += " · Geplant: " + medication.timing_display();
  if (!medication.notes.empty()) text += " · Notizen: " + medication.notes;
  return text;
}

// The slot that the notes name at their front, or none.
std::optional<std::size_t> slot_of(const MedicationAdministration& dose) {
  const std::string word = dose.notes ? dose.notes->substr(0, dose.notes->find(' ')) : "";
  const auto slot = std::ranges::find(day_slots, word, &medication_timing::DaySlot::word);
  return slot == day_slots.end() ? std::nullopt : std::optional<std::size_t>(slot - day_slots.begin());
}

Date day_given(const MedicationAdministration& dose) {
  return day_of(slot_of(dose).value_or(1), second_of(dose.administered_at));
}

// What was given, where the plan says something else by now; an older dose does not tell.
std::string given_instead(const MedicationAdministration& dose, const Medication& medication) {
  const auto slot = slot_of(dose);
  const std::string before = slot ? std::string(day_slots.at(*slot).word) + " · " : "";
  if (!slot || !dose.notes->starts_with(before)) return "";
  const std::string given = dose.notes->substr(before.size());
  const std::string what = given.substr(0, std::min(given.find(" · Geplant: "), given.find(" · Notizen: ")));
  return what == medication.structured_summary() ? "" : what;
}

// Which doses fill the slots of a day. One without a slot's word fills all.
Doses given_on(Date day, const std::vector<MedicationAdministration>& doses) {
  Doses given;
  for (const MedicationAdministration& dose : doses)
    for (std::size_t slot = 0; slot < given.size(); ++slot)
      if (!given[slot] && slot_of(dose).value_or(slot) == slot && day_of(slot, second_of(dose.administered_at)) == day)
        given[slot] = dose;
  return given;
}

// The slots as they stand at that time.
Doses given_at(DateTime now, const std::vector<MedicationAdministration>& doses) {
  Doses given = given_on(day_of(1, now), doses);
  given[0] = given_on(day_of(0, now), doses)[0];
  return given;
}

PerSlot<bool> planned_slots(const Medication& medication) {
  PerSlot<bool> slots{};
  std::ranges::transform(medication_timing::planned(medication), slots.begin(),
                         [](const auto& window) { return window.has_value(); });
  return slots;
}

// Whether a dose that is given in a slot at that time is one of the plan's, as far as that says in which.
PerSlot<bool> planned_at(DateTime now, const Medication& medication,
                         const std::vector<MedicationAdministration>& doses) {
  auto planned = medication_timing::leaves_time_open(medication) ? PerSlot<bool>{true, true, true, true}
                                                                 : planned_slots(medication);
  for (std::size_t slot = 0; slot < planned.size(); ++slot)
    planned[slot] = planned[slot] && is_due_on(day_of(slot, now), medication, doses);
  return planned;
}

// More than two hours before its slot, or before its own time where that is earlier.
bool comes_early(const Medication& medication, std::size_t slot, DateTime now) {
  const auto window = medication_timing::planned(medication)[slot];
  const auto from =
      std::min<std::chrono::minutes>(day_slots.at(slot).from, window ? window->from : std::chrono::hours(24));
  return medication_timing::since_day_began(slot, now) < from - std::chrono::hours(2);
}

// Whether the plan names doses, but none is open on the day of a press, nor late since one before it.
bool has_no_open_dose(const Medication& medication, std::size_t slot, DateTime now,
                      const std::vector<MedicationAdministration>& doses) {
  const auto planned = planned_slots(medication);
  // After midnight the morning is the new day's, but an extra dose there follows the last evening's.
  const Date day = day_of(planned[slot] ? slot : 1, now);
  if (!medication.valid_on(day) || std::ranges::count(planned, true) == 0) return false;
  const auto settled = settled_on(day, medication, doses);
  const bool is_due = is_due_on(day, medication, doses);
  if (is_due && medication_timing::allows_more(medication)) return false;
  for (std::size_t other = 0; other < planned.size(); ++other)
    if (is_due && planned[other] && !settled[other]) return false;
  return std::ranges::any_of(doses, [&](const MedicationAdministration& dose) {
    return day < medication_timing::next_day_after(day_given(dose), medication);
  });
}

base::Result<std::vector<MedicationAdministration>> given_lately(const Medication& medication, DateTime now) {
  return db::with_store(&AdministrationDb::get_given, medication.id,
                        base::dates::days_after(base::dates::day_of(now), -1));
}

base::Result<> expect_valid(const Medication& medication, Date day) {
  if (medication.valid_on(day)) return {};
  const auto& [start, end] = std::pair(medication.start_date, medication.end_date);
  if (start && day < base::dates::day_of(*start))
    return base::fail(
        fmt::format("Das Medikament beginnt erst am {}.", base::dates::shown(base::dates::day_of(*start))));
  return base::fail(fmt::format("Das Medikament endete am {}.", base::dates::shown(base::dates::day_of(*end))));
}

// A dose that was changed or stopped meanwhile must be seen before anybody gives it.
base::Result<> expect_as_planned(const Medication& shown) {
  return db::with_store(&db::medication_db::MedicationDb::get_by_id, shown.id)
      .and_then([&](std::optional<Medication> stored) -> base::Result<> {
        if (stored) std::tie(stored->created_at, stored->updated_at) = std::tie(shown.created_at, shown.updated_at);
        if (stored == shown) return {};
        return base::fail("Der Medikationsplan wurde inzwischen geändert. Bitte sehen Sie ihn sich noch einmal an.");
      });
}

}  // namespace

bool SheetRow::operator==(const SheetRow& other) const {
  return medication.id == other.medication.id && description == other.description && time == other.time &&
         given == other.given && planned == other.planned && last == other.last;
}

void put_valid_first(std::vector<Medication>& plan, Date day) {
  std::ranges::stable_partition(plan, [&](const Medication& medication) { return medication.valid_on(day); });
}

base::Result<std::optional<Medication>> planned_already(const Medication& entered, Date today) {
  const auto key = [](const Medication& one) {
    return std::tuple(base::text::lower(one.name), one.strength, one.dosage, one.timing, one.scheduled_time);
  };
  const Date first = entered.start_date ? std::max(today, base::dates::day_of(*entered.start_date)) : today;
  return db::with_store(&db::medication_db::MedicationDb::get_by_patient, entered.patient_id)
      .map([&](const std::vector<Medication>& plan) {
        const auto twin = std::ranges::find_if(
            plan, [&](const Medication& planned) { return key(planned) == key(entered) && planned.valid_on(first); });
        return twin == plan.end() ? std::nullopt : std::optional(*twin);
      });
}

bool is_due_on(Date day, const Medication& medication, const std::vector<MedicationAdministration>& doses) {
  if (!medication_timing::is_taken_on(medication, day)) return false;
  const Date first_without = base::dates::days_after(day, 1 - medication_timing::days_apart(medication));
  return std::ranges::none_of(
      doses, [&](const auto& dose) { return first_without <= day_given(dose) && day_given(dose) < day; });
}

PerSlot<bool> settled_on(Date day, const Medication& medication, const std::vector<MedicationAdministration>& doses) {
  const Doses given = given_on(day, doses);
  PerSlot<bool> settled{};
  if (!medication_timing::leaves_time_open(medication)) {
    std::ranges::transform(given, settled.begin(), [](const auto& dose) { return dose.has_value(); });
    return settled;
  }
  std::vector<std::size_t> pressed;
  for (std::size_t slot = 0; slot < given.size(); ++slot)
    if (given[slot]) pressed.push_back(slot);
  std::ranges::stable_sort(pressed, {}, [&](std::size_t slot) { return given[slot]->administered_at; });
  const auto plan = medication_timing::planned(medication);
  const auto is_open = [&](std::size_t slot) { return plan[slot] && !settled[slot]; };
  for (std::size_t slot : pressed) {
    for (std::size_t first = 0; !is_open(slot) && first < settled.size(); ++first)
      if (is_open(first)) slot = first;
    settled[slot] = true;
  }
  return settled;
}

std::string last_given(const MedicationAdministration& dose, const Medication& medication, Date today) {
  const DateTime moment = second_of(dose.administered_at);
  std::string text = base::dates::shown(moment);
  if (base::dates::day_of(moment).year() == today.year()) text.erase(6, 4);
  const std::string other = given_instead(dose, medication);
  return "zuletzt " + text + (other.empty() ? "" : ": " + other);
}

base::Result<std::vector<SheetRow>> sheet_of(std::int64_t patient_id, DateTime now) {
  return db::attempt([&] {
    const Date today = base::dates::day_of(now);
    auto plan = base::take(db::with_store(&db::medication_db::MedicationDb::get_by_patient, patient_id));
    put_valid_first(plan, today);
    const auto store = base::take(AdministrationDb::open());
    std::vector<SheetRow> rows;
    for (const Medication& medication : plan) {
      const auto doses = base::take(store.get_given(medication.id, base::dates::days_after(today, -1)));
      SheetRow& row = rows.emplace_back(SheetRow{
          medication, {}, medication.timing_display(), given_at(now, doses), planned_at(now, medication, doses), {}});
      if (!doses.empty()) row.last = doses.back();
      row.description = describe(row, today);
      const auto understood = medication_timing::understood(medication);
      if (medication.valid_on(today) && !(understood.is_each_day && understood.not_heeded.empty()))
        row.understood = understood;
    }
    return rows;
  });
}

base::Result<std::vector<std::size_t>> other_open_doses(const Medication& medication, std::size_t slot, DateTime now) {
  return given_lately(medication, now).map([&](const std::vector<MedicationAdministration>& doses) {
    std::vector<std::size_t> open;
    const auto slots = planned_slots(medication);
    // A planned dose is one of those that the plan has before it where it comes too early: the hand slipped.
    const bool is_planned = slots[slot] && planned_at(now, medication, doses)[slot];
    if (is_planned ? !comes_early(medication, slot, now) : medication_timing::leaves_time_open(medication)) return open;
    for (std::size_t other = 0; other < (is_planned ? slot : day_slots.size()); ++other) {
      // After midnight only the morning is the new day's, and the evening before it is what a tick there may stand for.
      const Date day = day_of(other == 0 && comes_early(medication, other, now) ? slot : other, now);
      if (slots[other] && other != slot && is_due_on(day, medication, doses) &&
          !settled_on(day, medication, doses)[other])
        open.push_back(other);
    }
    if (is_planned && !open.empty()) open.push_back(slot);
    return open;
  });
}

base::Result<bool> may_be_of_day_before(const Medication& medication, std::size_t slot, DateTime now) {
  if (!comes_early(medication, slot, now)) return false;
  if (slot == 0) return true;
  return given_lately(medication, now).map([&](const std::vector<MedicationAdministration>& doses) {
    const Date day_before = base::dates::days_after(day_of(slot, now), -1);
    return planned_slots(medication)[slot] && is_due_on(day_before, medication, doses) &&
           !settled_on(day_before, medication, doses)[slot];
  });
}

base::Result<std::optional<MedicationAdministration>> given_already(const Medication& medication, std::size_t slot,
                                                                    DateTime now) {
  return given_lately(medication, now).map([&](const std::vector<MedicationAdministration>& doses) {
    if (has_no_open_dose(medication, slot, now, doses)) return std::optional(doses.back());
    const Doses given = given_on(base::dates::days_after(day_of(slot, now), -1), doses);
    const bool is_early = comes_early(medication, slot, now);
    const bool any_slot = is_early && medication_timing::leaves_time_open(medication);
    // What is laid out for the evening comes every 24 hours, too.
    const DateTime long_ago = now - std::chrono::hours(is_early ? 20 : 10);
    std::optional<MedicationAdministration> last;
    for (std::size_t other = 0; other < given.size(); ++other)
      if ((other == slot || any_slot) && given[other] &&
          (!last || last->administered_at < given[other]->administered_at))
        last = given[other];
    return last && long_ago < second_of(last->administered_at) ? last : std::nullopt;
  });
}

std::string when_and_by_whom(const MedicationAdministration& dose) {
  return fmt::format("{} von {}", base::dates::shown(second_of(dose.administered_at)), dose.administered_by);
}

base::Result<> give(const Medication& medication, std::size_t slot, const std::string& given_by, Moment now) {
  const char* word = day_slots.at(slot).word;
  const auto expect_open = [&](const std::vector<MedicationAdministration>& doses) -> base::Result<> {
    if (const auto as_shown = expect_as_planned(medication); !as_shown) return as_shown;
    const auto given = given_at(second_of(now), doses)[slot];
    if (!given) return {};
    return base::fail(fmt::format("„{}“ wurde schon gegeben: {}.", word, when_and_by_whom(*given)));
  };
  const MedicationAdministration dose{.medication_id = medication.id,
                                      .patient_id = medication.patient_id,
                                      .administered_at = now,
                                      .administered_by = given_by,
                                      .notes = as_planned(word, medication)};
  return expect_valid(medication, day_of(slot, second_of(now))).and_then([&] {
    return db::with_store(&AdministrationDb::insert, dose, expect_open).map([](std::int64_t) {});
  });
}

}  // namespace business::medication_sheet
