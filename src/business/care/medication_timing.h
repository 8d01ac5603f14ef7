#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <optional>
#include <string>

#include "base/dates.h"
#include "models/medication.h"

// When a medicine is due: the four slots of a day, and what a plan's free text says about them.
namespace business::medication_timing {

struct DaySlot {
  const char* word;  // on the screen, and at the front of the notes of a dose given for it
  std::chrono::hours from;
  std::chrono::hours until;
};

// In the order of a pattern such as "1-0-1-0".
inline constexpr std::array day_slots = {DaySlot{"Morgens", std::chrono::hours(6), std::chrono::hours(10)},
                                         DaySlot{"Mittags", std::chrono::hours(11), std::chrono::hours(14)},
                                         DaySlot{"Abends", std::chrono::hours(17), std::chrono::hours(20)},
                                         DaySlot{"Nachts", std::chrono::hours(21), std::chrono::hours(24)}};

template <class Value>
using PerSlot = std::array<Value, day_slots.size()>;

bool share_a_slot(const PerSlot<bool>& some, const PerSlot<bool>& others);

// The slot that is nearest to a time of day, among the others only where there is none of these.
std::size_t nearest_slot(std::chrono::minutes time, const PerSlot<bool>& of);

// Whether a time of day is less than two hours from a slot.
bool is_near(std::chrono::minutes time, std::size_t slot);

// The day whose dose is meant by a slot at that moment. The day does not end at midnight, but when the morning slot
// begins; only the morning's dose is the new day's from midnight on.
base::dates::Date day_of(std::size_t slot, base::dates::DateTime now);

// The day whose medicines are the valid ones at that moment. Until four in the morning, what is given is last night's;
// then the morning's doses are got ready.
base::dates::Date day_of_plan(base::dates::DateTime now);

// When a dose is announced, counted from the midnight with which its slot's day began.
struct Window {
  std::chrono::minutes from, until;
  std::string label;                                      // "Morgens", or the fixed time
  std::optional<std::chrono::minutes> at = std::nullopt;  // by the clock, where the plan names it for that dose

  bool contains(std::chrono::minutes time) const { return from <= time && time < until; }
};
std::chrono::minutes since_day_began(std::size_t slot, base::dates::DateTime now);

// The doses of a day as the medicine's plan has them. A fixed time replaces the nearest of them.
PerSlot<std::optional<Window>> planned(const models::medication::Medication& medication);
// Where the plan does not say when its doses are given, as "2x täglich" does not, any time of the day will do.
bool leaves_time_open(const models::medication::Medication& medication);
// Whether it may mean more doses than that, as "nach Schema" and "1-0-1, bei Bedarf auch nachts" do.
bool allows_more(const models::medication::Medication& medication);
// Not where the medicine is not valid, or is for other weekdays.
bool is_taken_on(const models::medication::Medication& medication, base::dates::Date day);
// How many days lie at least between two days with doses: 7 for "1x wöchentlich", and mostly 1.
int days_apart(const models::medication::Medication& medication);
// When the plan has the next dose after one that was given on that day: a week later for "dienstags".
base::dates::Date next_day_after(base::dates::Date given, const models::medication::Medication& medication);

// How a plan was understood, for whoever writes or follows it.
struct Understood {
  std::string announced;   // "Gemeldet wird: montags, morgens."
  std::string not_heeded;  // "Nicht beachtet: »nach Dialyse«.", or nothing
  bool is_each_day = false;

  bool operator==(const Understood&) const = default;
};
Understood understood(const models::medication::Medication& medication);

}  // namespace business::medication_timing
