#pragma once

#include <bitset>
#include <chrono>
#include <string_view>
#include <vector>

#include "business/care/medication_timing.h"

// The parts of a medication plan's text, and what each says: "1-0-1, sonntags 2-0-2" has two.
namespace business::plan_parts {

struct Dose {
  double number = 0;
  double unit = 0;  // 0 where none is named
};
using Doses = std::vector<Dose>;

// Whether they have other numbers of the same unit. A bare number counts pieces, and in one field it may have any unit.
bool differ(const Doses& some, const Doses& others, bool in_one_field);

struct Part {
  int field = 0;
  std::string_view typed;  // empty for a mere amount, as "2 Tabletten" is

  Doses doses;
  bool has_pattern = false;  // "1-0-1"
  medication_timing::PerSlot<bool> slots{};
  medication_timing::PerSlot<bool> named{};  // in words, which beside a pattern count for nothing: "1-0-0 abends"
  std::vector<std::chrono::minutes> times_of_day;
  bool has_meals = false;
  bool has_meal = false;  // "zum Essen", which need not be all of a day
  int count = 0;          // "3x"
  int a_day = 0;          // doses, as "alle 8 Stunden" has three

  std::bitset<7> weekdays;
  bool has_clear_days = false;  // "Montag" or "jeden Mo", but not "Mo"
  bool is_daily = false;
  int every = 0;                  // so many days
  bool leaves_days_open = false;  // "2x wöchentlich"

  bool is_for_other_days = false;  // "sonst ½ Tbl."
  std::string_view otherwise;      // as it was typed, also "sonst abends"

  bool is_on_demand = false;
  bool is_more = false;       // than the regular dose
  bool is_complaint = false;  // on demand by "bei Schmerzen" alone, which may also be why it is taken
  bool has_limit = false;     // "max. 3x täglich"
  bool is_known = true;       // every word of it, which "Pause" and what stands behind "außer" are not
  bool leaves_out = false;    // days or doses, but does not plainly say which
  bool has_span = false;      // "für 21 Tage", "1. Woche", "ab 08.01."

  bool names_slots() const;
  bool says_how_often() const {
    return has_pattern || names_slots() || has_meals || is_daily || count > 0 || a_day > 0;
  }
  bool has_dose() const { return !doses.empty() || says_how_often(); }
  bool has_days() const { return weekdays.any() || every > 1; }
};

// Adds those of one field. The medicine's own name, in small letters, is known.
void read(std::string_view text, std::string_view name, int field, std::vector<Part>& parts);

}  // namespace business::plan_parts
