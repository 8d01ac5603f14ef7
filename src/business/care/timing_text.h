#pragma once

#include <bitset>
#include <chrono>
#include <optional>
#include <string_view>
#include <vector>

#include "business/care/medication_timing.h"

// What people write about when a medicine is taken. Where a text can be read in two ways, it is read so that the
// medicine is announced: one notice too many is seen, one too few is not.
namespace business::timing_text {

using medication_timing::PerSlot;

enum class Source { none, pattern, words, count };

struct Reading {
  // By a pattern ("1-0-½"), else by words ("2 Tabletten abends"), else by how often a day ("2x täglich"), where a dose
  // that stands alone is taken in the morning.
  PerSlot<bool> slots{};
  Source source = Source::none;
  PerSlot<std::optional<std::chrono::minutes>> clock{};  // of a pattern of clock times ("6-14-22 Uhr")
  std::bitset<7> weekdays;                               // from Monday on, and all unless the texts plainly name some
  int days_apart = 1;                                    // from one day with doses to the next: 14 for "alle 14 Tage"

  std::vector<std::chrono::minutes> times;  // stated beside the slots
  bool every_few_hours = false;
  std::size_t doses_a_day = 0;  // where that is said
};

// Where the timing names no time of the day, the frequency or the dosage may: "nach dem Essen" with "1-0-1" or "1 Tbl.
// abends". The dosage also names the days where the others leave them open.
Reading read(const models::medication::Medication& medication);

}  // namespace business::timing_text
