#pragma once

#include <bitset>
#include <string>
#include <vector>

#include "business/care/medication_timing.h"

// What people write about when a medicine is taken. The words' meanings stand in plan_words.cpp. Whoever writes a plan
// sees how it was read: what says when always counts, and what leaves out days or doses only where every word beside it
// is known. Anything else is handed back as not heeded, and the medicine announced.
namespace business::timing_text {

using medication_timing::PerSlot;

struct Reading {
  PerSlot<bool> slots{};
  PerSlot<std::optional<std::chrono::minutes>> times{};  // of day that stand for a slot: "9 Uhr"
  // "2x täglich" has two, but says of neither when it is. So does what names none; "0-0-0" says that there is none.
  bool leaves_time_open = false;
  bool on_demand = false;                       // and therefore no slots
  bool allows_more = false;                     // doses than these: "nach Schema", "1-0-1, bei Bedarf auch nachts"
  std::bitset<7> weekdays = ~std::bitset<7>();  // from Monday on
  int every = 1;                                // from one day with doses to the next: 14 for "alle 14 Tage"
  std::vector<std::string> not_heeded;          // as it was typed
};

Reading read(const models::medication::Medication& medication);

}  // namespace business::timing_text
