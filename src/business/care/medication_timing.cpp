#include "business/care/medication_timing.h"

#include <algorithm>
#include <utility>

#include "business/care/timing_text.h"

namespace business::medication_timing {
namespace {

using namespace std::chrono_literals;
using std::chrono::minutes;
using timing_text::read, timing_text::Source;

// How far a time of day is from a slot, going back to its end or on to its beginning, also across midnight.
minutes distance(minutes time, const DaySlot& slot) {
  if (slot.from <= time && time < slot.until) return 0min;
  const auto within_a_day = [](minutes span) { return (span + 24h) % 24h; };
  return std::min(within_a_day(time - slot.until), within_a_day(slot.from - time));
}

// Which slot a medicine's fixed time stands for: one that its text names, where that can be meant, else the nearest.
std::size_t slot_of_fixed_time(minutes time, const timing_text::Reading& text) {
  PerSlot<bool> meant = text.slots;
  for (std::size_t slot = 0; slot < meant.size(); ++slot)
    meant[slot] &=
        text.source == Source::pattern || (text.source == Source::words && distance(time, day_slots[slot]) < 2h);
  return nearest_slot(time, meant);
}

// Seen from the slot's day, whose night reaches beyond midnight.
minutes midnight_before(minutes time, std::size_t slot) {
  return slot != 0 && time < day_slots.front().from ? 24h : 0h;
}

}  // namespace

std::size_t nearest_slot(minutes time, const PerSlot<bool>& of) {
  // Of two equally near, the later one is that which still lies ahead. Seen from the time on, it comes first.
  PerSlot<std::size_t> places{0, 1, 2, 3};
  std::ranges::rotate(places, std::ranges::find_if(places, [&](auto place) { return time < day_slots[place].until; }));
  const auto key = [&](std::size_t place) { return std::pair(!of[place], distance(time, day_slots[place])); };
  return *std::ranges::min_element(places, {}, key);
}

base::dates::Date day_of(std::size_t slot, base::dates::DateTime now) {
  return base::dates::day_of(slot == 0 ? now : now - day_slots.front().from);
}

minutes since_day_began(std::size_t slot, base::dates::DateTime now) {
  return date::floor<minutes>(now - date::local_days(day_of(slot, now)));
}

PerSlot<std::optional<Window>> planned(const models::medication::Medication& medication) {
  const auto text = read(medication);
  PerSlot<std::optional<Window>> windows;
  for (std::size_t slot = 0; slot < day_slots.size(); ++slot) {
    if (!text.slots[slot] || (medication.scheduled_time && text.source != Source::pattern)) continue;
    windows[slot] = Window{day_slots[slot].from, day_slots[slot].until, day_slots[slot].word};
    if (!text.clock[slot]) continue;
    const minutes time = *text.clock[slot] + midnight_before(*text.clock[slot], slot);
    windows[slot] = Window{time - 15min, std::max<minutes>(time + 16min, day_slots[slot].until),
                           base::dates::format(base::dates::Time{*text.clock[slot]})};
  }
  if (!medication.scheduled_time) return windows;

  const minutes time = medication.scheduled_time->since_midnight;
  const std::size_t slot = slot_of_fixed_time(time, text);
  const minutes midnight = midnight_before(time, slot);
  windows[slot] = Window{midnight + std::max(time - 15min, 0min), midnight + std::min<minutes>(time + 16min, 24h),
                         base::dates::format(*medication.scheduled_time)};
  return windows;
}

std::optional<PerSlot<bool>> named_slots(const models::medication::Medication& medication) {
  const auto text = read(medication);
  PerSlot<bool> named{};
  const auto count = [](const PerSlot<bool>& slots) { return std::ranges::count(slots, true); };
  // One word beside a fixed time says the same as that.
  if (text.source == Source::pattern ||
      (text.source == Source::words && (!medication.scheduled_time || count(text.slots) > 1)))
    named = text.slots;
  if (medication.scheduled_time) named[slot_of_fixed_time(medication.scheduled_time->since_midnight, text)] = true;
  if (text.source == Source::pattern) return named;

  const auto is_named = [&](minutes time) {
    for (std::size_t slot = 0; slot < named.size(); ++slot)
      if (named[slot] && distance(time, day_slots[slot]) < 2h) return true;
    return false;
  };
  const bool has_others = text.every_few_hours || std::cmp_greater(text.doses_a_day, count(named)) ||
                          !std::ranges::all_of(text.times, is_named);
  return count(named) == 0 || has_others ? std::nullopt : std::optional(named);
}

bool is_taken_on(const models::medication::Medication& medication, base::dates::Date day) {
  const std::size_t weekday = date::weekday(date::sys_days(day)).iso_encoding() - 1;
  return medication.valid_on(day) && read(medication).weekdays[weekday];
}

int days_apart(const models::medication::Medication& medication) { return read(medication).days_apart; }

}  // namespace business::medication_timing
