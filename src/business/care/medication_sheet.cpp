#include "business/care/medication_sheet.h"

#include <algorithm>
#include <map>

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

// "14 IE morgens" and "8 IE abends" have not, nor have two times by the clock that are hours apart: 06:00 and 09:00.
bool have_one_time(const Medication& one, const Medication& other) {
  const auto some = medication_timing::planned(one), others = medication_timing::planned(other);
  for (std::size_t slot = 0; slot < some.size(); ++slot)
    for (std::size_t next = 0; next < others.size(); ++next) {
      const auto &dose = some[slot], &second = others[next];
      if (!dose || !second) continue;
      if (dose->at && second->at ? std::chrono::abs(*dose->at - *second->at) < std::chrono::hours(2)
                                 : slot == next || (dose->from < second->until && second->from < dose->until))
        return true;
    }
  return false;
}

// In one week. "Mo, Mi, Fr" and "Di, Do" never are.
bool are_due_together(const Medication& one, const Medication& other, Date first) {
  if (!have_one_time(one, other)) return false;
  for (int day = 0; day < 7; ++day)
    if (const Date on = base::dates::days_after(first, day);
        medication_timing::is_taken_on(one, on) && medication_timing::is_taken_on(other, on))
      return true;
  return false;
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

bool has_begun(std::size_t slot, DateTime now) {
  return day_slots.at(slot).from <= medication_timing::since_day_began(slot, now);
}

// "Gestern Abend", "Kommende Nacht", or "Abends, 09.02."
std::string name_of(std::size_t slot, Date day, DateTime now) {
  constexpr std::array parts{"Morgen", "Mittag", "Abend"};
  const bool is_night = slot == parts.size();
  const Date today = is_night ? day_of(slot, now) : base::dates::day_of(now);
  if (day < base::dates::days_after(today, -1))
    return fmt::format("{}, {}", day_slots.at(slot).word, base::dates::shown(day).substr(0, 6));
  if (!is_night) return fmt::format("{} {}", day < today ? "Gestern" : "Heute", parts.at(slot));
  if (day < today) return "Letzte Nacht";
  return has_begun(slot, now) ? "Diese Nacht" : "Kommende Nacht";
}

// "Für heute Abend" before that begins: "Heute Abend" is no answer at noon for whoever gave that dose early.
std::string name_of_open(std::size_t slot, Date day, DateTime now) {
  const std::string name = name_of(slot, day, now);
  return name.starts_with("Heute") && !has_begun(slot, now) ? "Für h" + name.substr(1) : name;
}

// The stored dose that a press may mean again: the last one, or where a planned one is open, that slot's before it.
const MedicationAdministration* last_meant(const Medication& medication, std::size_t slot, bool is_planned,
                                           DateTime now, const std::vector<MedicationAdministration>& doses) {
  if (std::ranges::count(planned_slots(medication), true) == 0) return nullptr;
  if (!is_planned && medication_timing::allows_more(medication)) return nullptr;
  const Date day = day_of(slot, now);
  const bool any_slot = !is_planned || medication_timing::leaves_time_open(medication);
  // Ticks may come in any order, so of a day's the pressed slot's own comes first.
  const auto key = [&](const MedicationAdministration& dose) {
    return std::pair(day_given(dose), slot_of(dose) == slot);
  };
  const MedicationAdministration* last = nullptr;
  for (const MedicationAdministration& dose : doses)
    if ((any_slot || slot_of(dose) == slot) && (!is_planned || day_given(dose) < day) &&
        (!last || key(*last) <= key(dose)))
      last = &dose;
  if (!last) return nullptr;
  // What is laid out for the evening comes every 24 hours, too.
  const bool is_recent = now - std::chrono::hours(20) < second_of(last->administered_at);
  return is_recent || day < medication_timing::next_day_after(day_given(*last), medication) ? last : nullptr;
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

base::Result<std::optional<Medication>> planned_already(const Medication& entered, Date first) {
  const auto medicine = [](const Medication& one) { return std::pair(base::text::lower(one.name), one.strength); };
  const auto plan_of = [](const Medication& one) {
    return std::tie(one.dosage, one.timing, one.frequency, one.scheduled_time);
  };
  return db::with_store(&db::medication_db::MedicationDb::get_by_patient, entered.patient_id)
      .map([&](const std::vector<Medication>& plan) {
        std::optional<Medication> twin;
        for (const Medication& planned : plan)
          if (medicine(planned) == medicine(entered) && planned.valid_on(first) && entered.valid_on(first) &&
              (plan_of(planned) == plan_of(entered) || (!twin && are_due_together(planned, entered, first))))
            twin = planned;
        return twin;
      });
}

base::Result<std::vector<MedicationAdministration>> given_lately(const AdministrationDb& store,
                                                                 const Medication& medication, DateTime now) {
  return store.get_given(medication.id,
                         base::dates::days_after(base::dates::day_of(now), -medication_timing::days_apart(medication)));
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
    const Date today = medication_timing::day_of_plan(now);
    auto plan = base::take(db::with_store(&db::medication_db::MedicationDb::get_by_patient, patient_id));
    put_valid_first(plan, today);
    const auto store = base::take(AdministrationDb::open());
    std::vector<SheetRow> rows;
    for (const Medication& medication : plan) {
      const auto doses = base::take(given_lately(store, medication, now));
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

base::Result<std::vector<Meaning>> meanings_of(const Medication& medication, std::size_t slot, DateTime now) {
  const auto read = [&](const AdministrationDb& store) { return given_lately(store, medication, now); };
  return db::with_store<AdministrationDb>(read).map([&](const std::vector<MedicationAdministration>& doses) {
    const auto planned = planned_slots(medication);
    const bool any_time = medication_timing::leaves_time_open(medication);
    const auto is_left = [&](std::size_t other, Date day) {
      if (given_on(day, doses)[other]) return false;
      if (!any_time) return planned[other];
      const auto a_day = std::ranges::count(planned, true);
      // "nach Schema" may be any circle, but of what is only taken on demand no dose is ever missing.
      if (medication_timing::allows_more(medication)) return a_day > 0;
      // The pressed circle stands for each dose that is left.
      return other == slot && std::ranges::count(settled_on(day, medication, doses), true) < a_day;
    };
    const auto is_open = [&](std::size_t other, Date day) {
      return is_left(other, day) && is_due_on(day, medication, doses);
    };

    const Date pressed_day = day_of(slot, now);
    const bool is_planned = is_open(slot, pressed_day);
    const bool was_quicker = given_on(pressed_day, doses)[slot].has_value();  // a colleague, as the refusal will say
    if (was_quicker || (is_planned && !comes_early(medication, slot, now)))
      return std::vector<Meaning>{{name_of_open(slot, pressed_day, now), slot}};

    std::map<std::pair<Date, std::size_t>, Meaning> found;  // in the order of time
    const auto add = [&](std::size_t other, Date day, const std::string& why_not = "", bool is_given = false) {
      const std::string dose = is_given ? "✓ " + name_of(other, day, now) : name_of_open(other, day, now);
      found.emplace(std::pair(day, other), Meaning{dose, other, why_not});
    };
    for (std::size_t other = 0; other < planned.size(); ++other) {
      const Date day = day_of(other, now), day_before = base::dates::days_after(day, -1);
      const bool is_early = comes_early(medication, other, now), may_be_early = !is_planned || other == slot;
      if ((!is_early || may_be_early) && is_open(other, day)) add(other, day);
      if (!is_early || !may_be_early || !is_left(other, day) || !is_open(other, day_before)) continue;
      // Today's place is today's dose's, unless the plan has none, or counts the days until the next one from this.
      const bool is_counted = medication_timing::days_apart(medication) > 1 &&
                              std::ranges::count(settled_on(day_before, medication, doses), true) == 0;
      const bool has_place =
          medication.valid_on(day) && (is_counted || !medication_timing::is_taken_on(medication, day));
      add(other, day_before, has_place ? "" : "Die Gabe von gestern gehört in die Pflegedokumentation.");
    }
    const Meaning additional{found.empty() ? "Neue Gabe" : "Zusätzliche Gabe", slot};

    if (const auto* last = last_meant(medication, slot, is_planned, now, doses))
      add(slot_of(*last).value_or(1), day_given(*last), fmt::format("Gegeben: {}.", when_and_by_whom(*last)), true);

    std::vector<Meaning> meanings;
    for (const auto& [time, meaning] : found) meanings.push_back(meaning);
    if (!is_planned) meanings.push_back(additional);
    if (std::ranges::all_of(meanings, [&](const Meaning& one) { return one.slot == slot && one.why_not.empty(); }))
      meanings.resize(1);
    return meanings;
  });
}

std::string when_and_by_whom(const MedicationAdministration& dose) {
  return fmt::format("{} von {}", base::dates::shown(second_of(dose.administered_at)), dose.administered_by);
}

base::Result<> give(const Medication& medication, std::size_t slot, const std::string& given_by, Moment now,
                    const std::optional<Chosen>& chosen) {
  const auto refusal = [&](const MedicationAdministration& given) {
    const char* word = day_slots.at(slot_of(given).value_or(slot)).word;
    return base::fail(fmt::format("„{}“ wurde schon gegeben: {}.", word, when_and_by_whom(given)));
  };
  const auto expect_open = [&](const std::vector<MedicationAdministration>& doses) -> base::Result<> {
    if (const auto as_shown = expect_as_planned(medication); !as_shown) return as_shown;
    if (const auto given = given_at(second_of(now), doses)[slot]) return refusal(*given);
    if (!chosen || doses.empty()) return {};
    return meanings_of(medication, chosen->pressed, chosen->at)
        .and_then([&](const std::vector<Meaning>& meanings) -> base::Result<> {
          if (meanings == chosen->offered) return {};
          return refusal(doses.back());
        });
  };
  const MedicationAdministration dose{.medication_id = medication.id,
                                      .patient_id = medication.patient_id,
                                      .administered_at = now,
                                      .administered_by = given_by,
                                      .notes = as_planned(day_slots.at(slot).word, medication)};
  return expect_valid(medication, day_of(slot, second_of(now))).and_then([&] {
    return db::with_store(&AdministrationDb::insert, dose, expect_open).map([](std::int64_t) {});
  });
}

}  // namespace business::medication_sheet
