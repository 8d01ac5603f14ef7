#pragma once

#include <string_view>
#include <vector>

// The words and numbers of a medication plan, and what they mean. The table is in plan_words.cpp.
namespace business::plan_words {

enum class Means {
  unknown,
  nothing,      // for when it is taken: "kauen", "vor"
  number,       // also "halbe"
  sign,         // any other character, and what ends the text
  joint,        // "und"
  part_of_day,  // by its place in "1-0-1-0"
  bedtime,      // the same
  time,         // of the day, in minutes
  o_clock,      // "Uhr"
  date,
  weekday,  // from Monday on
  weekend,
  rhythm,  // by its days: "täglich", "wöchentlich"
  days,    // the same: "Tag", "Woche"
  hours,   // "Stunden"
  minutes,
  every,       // "alle", "jeden"
  times,       // "x", "mal"
  unit,        // what has the same number counts or measures the same
  device,      // a pen counts as the units in it, but its change is none of a dose
  change,      // "wechseln", as a patch is after a week at most
  meal,        // "Mahlzeit"
  meals,       // all of a day
  demand,      // "Bedarf"
  condition,   // "bei", "wenn"
  complaint,   // "Schmerzen"
  more,        // than the regular dose
  without,     // takes away what follows: "nicht"
  at_most,     // the same, and leaves what stands before it as it is
  instead,     // ends that
  from_to,     // "ab", "bis"
  beyond,      // a number behind it is no dose: "über"
  give,        // "einnehmen"
  otherwise,   // "sonst", and with 1 only before "Tage": "übrige"
  leaves_out,  // days or doses, but does not say which: "Pause"
  remark,      // "Hinweis"
};

constexpr double patch = 4;  // a unit

struct Word {
  std::string_view typed;
  Means means = Means::unknown;
  double number = 0;
  bool has_dash = false;  // which joins it to a number: "14-tägig"

  const char* end() const { return typed.data() + typed.size(); }
  bool is(char sign) const { return means == Means::sign && number == sign; }
};

// Two words in one, as "Montagabend" and "2xtgl." are, become two. The medicine's own name means nothing.
std::vector<Word> words_of(std::string_view text, std::string_view name);

}  // namespace business::plan_words
