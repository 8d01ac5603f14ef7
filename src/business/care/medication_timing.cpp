#include "business/care/medication_timing.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "base/text.h"
#include "business/care/timing_text.h"

namespace business::medication_timing {
namespace {

using namespace std::chrono_literals;
using std::chrono::minutes;
using timing_text::read;

// How far a time of day is from a slot, going back to its end or on to its beginning, also across midnight.
minutes distance(minutes time, const DaySlot& slot) {
  if (slot.from <= time && time < slot.until) return 0min;
  const auto within_a_day = [](minutes span) { return (span + 24h) % 24h; };
  return std::min(within_a_day(time - slot.until), within_a_day(slot.from - time));
}

// Seen from the slot's day, whose night reaches beyond midnight.
minutes midnight_before(minutes time, std::size_t slot) {
  return slot != 0 && time < day_slots.front().from ? 24h : 0h;
}

// From Monday on.
std::size_t weekday_of(base::dates::Date day) { return date::weekday(date::sys_days(day)).iso_encoding() - 1; }

}  // namespace

bool share_a_slot(const PerSlot<bool>& some, const PerSlot<bool>& others) {
  return !std::ranges::equal(some, others, [](bool one, bool other) { return !(one && other); });
}

std::size_t nearest_slot(minutes time, const PerSlot<bool>& of) {
  // Of two equally near, the later one is that which still lies ahead. Seen from the time on, it comes first.
  PerSlot<std::size_t> places{0, 1, 2, 3};
  std::ranges::rotate(places, std::ranges::find_if(places, [&](auto place) { return time < day_slots[place].until; }));
  const auto key = [&](std::size_t place) { return std::pair(!of[place], distance(time, day_slots[place])); };
  return *std::ranges::min_element(places, {}, key);
}

bool is_near(minutes time, std::size_t slot) { return distance(time, day_slots.at(slot)) < 2h; }

base::dates::Date day_of(std::size_t slot, base::dates::DateTime now) {
  return base::dates::day_of(slot == 0 ? now : now - day_slots.front().from);
}

base::dates::Date day_of_plan(base::dates::DateTime now) { return base::dates::day_of(now - 4h); }

minutes since_day_began(std::size_t slot, base::dates::DateTime now) {
  return date::floor<minutes>(now - date::local_days(day_of(slot, now)));
}

PerSlot<std::optional<Window>> planned(const models::medication::Medication& medication) {
  const auto text = read(medication);
  PerSlot<std::optional<Window>> windows;
  PerSlot<bool> free{};
  for (std::size_t slot = 0; slot < day_slots.size(); ++slot)
    if (text.slots[slot]) {
      windows[slot] = Window{day_slots[slot].from, day_slots[slot].until, day_slots[slot].word, text.times[slot]};
      if (auto& at = windows[slot]->at) *at += midnight_before(*at, slot);
    } else {
      free[slot] = true;
    }
  if (!medication.scheduled_time) return windows;

  const minutes time = medication.scheduled_time->since_midnight;
  std::size_t slot = nearest_slot(time, text.slots);
  windows[slot].reset();
  if (!is_near(time, slot)) slot = nearest_slot(time, free);
  const minutes midnight = midnight_before(time, slot);
  windows[slot] = Window{midnight + std::max(time - 15min, 0min), midnight + std::min<minutes>(time + 16min, 24h),
                         base::dates::format(*medication.scheduled_time), midnight + time};
  return windows;
}

bool leaves_time_open(const models::medication::Medication& medication) {
  const auto doses = planned(medication);
  const auto count = std::ranges::count_if(doses, [](const auto& dose) { return dose.has_value(); });
  return read(medication).leaves_time_open && !(medication.scheduled_time && count == 1);
}

bool allows_more(const models::medication::Medication& medication) { return read(medication).allows_more; }

bool is_taken_on(const models::medication::Medication& medication, base::dates::Date day) {
  return medication.valid_on(day) && read(medication).weekdays[weekday_of(day)];
}

int days_apart(const models::medication::Medication& medication) {
  const auto text = read(medication);
  if (text.weekdays.all()) return text.every;
  // The last dose may have been three days late, and one that was given so early is not due again.
  return text.weekdays.count() == 1 ? std::max(text.every, 7) - 3 : 1;
}

base::dates::Date next_day_after(base::dates::Date given, const models::medication::Medication& medication) {
  const auto text = read(medication);
  if (text.weekdays.all()) return base::dates::days_after(given, text.every);
  if (text.weekdays.count() == 1) return base::dates::days_after(given, std::max(text.every, 7));
  do given = base::dates::days_after(given, 1);
  while (!text.weekdays[weekday_of(given)]);
  return given;
}

Understood understood(const models::medication::Medication& medication) {
  constexpr std::array weekdays{"montags", "dienstags", "mittwochs", "donnerstags", "freitags", "samstags", "sonntags"};
  const auto text = read(medication);
  std::vector<std::string> days, times;
  for (std::size_t day = 0; day < weekdays.size() && !text.weekdays.all(); ++day)
    if (text.weekdays[day]) days.emplace_back(weekdays[day]);
  if (days.empty())
    days.push_back(text.every == 1 ? "täglich" : fmt::format("alle {} Tage", text.every));
  else if (text.every > 7)
    days.front() = fmt::format("alle {} Tage {}", text.every, days.front());
  for (const auto& dose : planned(medication))
    if (dose) times.push_back(base::text::lower(dose->label));

  Understood understood{.is_each_day = !times.empty() && text.weekdays.all() && text.every == 1};
  if (!times.empty())
    understood.announced = fmt::format("Gemeldet wird: {}, {}.", fmt::join(days, ", "), fmt::join(times, ", "));
  else
    understood.announced = text.on_demand ? "Nicht gemeldet: nur bei Bedarf." : "Nicht gemeldet: kein Zeitpunkt.";
  if (!text.not_heeded.empty())
    understood.not_heeded = fmt::format("Nicht beachtet: »{}«.", fmt::join(text.not_heeded, "«, »"));
  return understood;
}

}  // namespace business::medication_timing
