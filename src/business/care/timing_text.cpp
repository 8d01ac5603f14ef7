#include "business/care/timing_text.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"

namespace business::timing_text {
namespace {

namespace text = base::text;
using namespace std::chrono_literals;
using medication_timing::nearest_slot;
using std::chrono::minutes;

void skip_blanks(std::string_view& rest) { rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size())); }

std::string_view take_while(std::string_view& rest, auto belongs) {
  const auto end = std::ranges::find_if_not(rest, belongs);
  const std::string_view taken(rest.begin(), end);
  rest.remove_prefix(taken.size());
  return taken;
}

// A comma behind it may end it, as in "1, montags 2".
std::string_view take_number(std::string_view& rest, std::string_view characters = "0123456789.,/") {
  auto number = rest.substr(0, rest.find_first_not_of(characters));
  if (number.ends_with(',') || number.ends_with('/')) number.remove_suffix(1);
  rest.remove_prefix(number.size());
  return number;
}

bool is_digit(char c) { return c >= '0' && c <= '9'; }
// Whatever is not ASCII is a letter here, but for quotation marks, which nobody writes into a plan.
bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c & 0x80); }

bool is_one_of(std::string_view word, const auto& words) { return std::ranges::count(words, word) > 0; }

// "1 / 0 / 1" and "1 0 1 0" at the front become "1-0-1".
void join_by_dashes(std::string& plain) {
  const std::string front = plain.substr(0, plain.find_first_not_of("0123456789/ "));
  for (const char sign : {'/', ' '}) {
    const auto numbers = text::split(std::string(text::trim(front)), sign);
    const bool are_doses = std::ranges::all_of(numbers, [](std::string_view number) {
      return !number.empty() && (text::trim(number).size() < 3 || number == "1/2");
    });
    if (are_doses && (numbers.size() == 3 || numbers.size() == 4))
      plain = fmt::format("{} {}", fmt::join(numbers, "-"), plain.substr(front.size()));
  }
}

// One form for all dashes, blanks and numbers. Of a dose, only whether it is above 0 counts.
std::string plain(std::string_view timing) {
  std::string plain = text::lower(timing);
  for (const char* period : {"täg", "wöch", "mal"})  // "14-tägig", "2-mal"
    plain = text::replace_all(std::move(plain), std::string("-") + period, std::string(" ") + period);
  for (const char* dash : {"–", "—", "\u2010", "\u2011", "\u2212"})
    plain = text::replace_all(std::move(plain), dash, "-");
  for (const char* blank : {"\u00A0", "\u202F", "\t", "\n"}) plain = text::replace_all(std::move(plain), blank, " ");
  for (const char* fraction : {"½", "¼", "¾", "⅓", "⅔"}) plain = text::replace_all(std::move(plain), fraction, "1/2");
  for (const auto& [shortened, written_out] : {std::pair("z.n.", "zur nacht"),
                                               {"z. n.", "zur nacht"},
                                               {"abds.", "abends"},
                                               {"abds", "abends"},
                                               {"mgs.", "morgens"},
                                               {"mgs", "morgens"},
                                               {"morg.", "morgens"},
                                               {"mitt.", "mittags"},
                                               {"×", "x"},
                                               {"xtgl", "x1 tgl"},  // "2xtgl." is "2x1 tgl."
                                               {"xtäg", "x1 täg"},
                                               {"xwö", "x wö"},
                                               {"xwo", "x wo"},
                                               {"xmonat", "x monat"},
                                               {"xmorgen", "x morgen"},
                                               {"xmittag", "x mittag"},
                                               {"xabend", "x abend"},
                                               {"xnacht", "x nacht"}})
    plain = text::replace_all(std::move(plain), shortened, written_out);
  plain = " " + plain + " ";
  constexpr std::array numbers{"einmal", "1x",  "zweimal", "2x", "dreimal", "3x", "ein",     "1",  "eine",    "1",
                               "halbe",  "1/2", "zwei",    "2",  "drei",    "3",  "zweiten", "2.", "dritten", "3."};
  for (std::size_t word = 0; word < numbers.size(); word += 2)
    plain =
        text::replace_all(std::move(plain), fmt::format(" {} ", numbers[word]), fmt::format(" {} ", numbers[word + 1]));
  plain = std::string(text::trim(plain));
  join_by_dashes(plain);
  return plain;
}

std::vector<std::string_view> words_of(std::string_view rest) {
  std::vector<std::string_view> words;
  while (!rest.empty()) {
    const auto word = take_while(rest, is_letter);
    if (word.empty())
      rest.remove_prefix(1);
    else
      words.push_back(word);
  }
  return words;
}

std::string_view next_word(std::string_view rest) {
  rest.remove_prefix(std::min(rest.find_first_not_of(" ./"), rest.size()));
  return take_while(rest, is_letter);
}

void skip(std::string_view& rest, std::string_view word) {
  rest.remove_prefix(static_cast<std::size_t>(word.data() + word.size() - rest.data()));
}

// "8", "08:30" and "8.30"
std::optional<minutes> time_of_day(std::string_view written) {
  const std::size_t end = std::min(written.find_first_of(":."), written.size());
  const auto hour = base::numbers::parse<int>(written.substr(0, end));
  const auto minute = end == written.size() ? 0 : base::numbers::parse<int>(written.substr(end + 1));
  if (!hour || !minute || *hour < 0 || *hour > 24 || *minute < 0 || *minute > 59) return std::nullopt;
  return (std::chrono::hours(*hour) + minutes(*minute)) % 24h;
}

struct Pattern {
  PerSlot<bool> marked{};
  PerSlot<std::optional<minutes>> clock{};
  std::string_view rest;  // behind its last number
};

// Three or four numbers joined by "-". Behind each may stand a word, and behind the last anything.
std::optional<Pattern> read_pattern(std::string_view rest) {
  Pattern pattern;
  std::vector<std::optional<minutes>> times;
  std::size_t places = 0;
  bool has_number = false, has_colons = true;
  std::string_view word;
  while (places < pattern.marked.size()) {
    skip_blanks(rest);
    const char* const begin = rest.data();
    const auto number = take_number(rest);
    if (number.empty() && !rest.empty() && rest.front() != '-') break;
    has_number |= !number.empty();
    pattern.marked[places++] = number.find_first_of("123456789") != std::string_view::npos;
    pattern.rest = rest;
    has_colons &= rest.starts_with(':');
    if (rest.starts_with(':')) take_while(rest, [](char c) { return is_digit(c) || c == ':'; });
    times.push_back(time_of_day({begin, static_cast<std::size_t>(rest.data() - begin)}));
    skip_blanks(rest);
    word = {};
    if (!number.empty()) word = take_while(rest, [](char c) { return c != ' ' && c != '-'; });
    skip_blanks(rest);
    if (!rest.starts_with('-')) break;
    rest.remove_prefix(1);
  }
  if (!has_number || places < 3) return std::nullopt;

  // "6-14-22 Uhr" says when, and not how much.
  if (!has_colons && !word.starts_with("uhr") && word != "h") return pattern;
  for (auto time = times.begin(); time != times.end(); ++time)
    if (!*time || std::find(times.begin(), time, *time) != time) return pattern;
  PerSlot<bool> free{true, true, true, true};
  pattern.marked = {};
  for (const auto& time : times) {
    const std::size_t slot = nearest_slot(*time, free);
    free[slot] = false;
    pattern.marked[slot] = true;
    pattern.clock[slot] = time;
  }
  return pattern;
}

PerSlot<bool> read_words(const std::vector<std::string_view>& words) {
  PerSlot<bool> marked{};
  for (const std::string_view word : words) {
    constexpr PerSlot<std::string_view> beginnings{"morgen", "mittag", "abend", "nacht"};
    for (std::size_t slot = 0; slot < marked.size(); ++slot) marked[slot] |= word.starts_with(beginnings[slot]);
    marked[0] |= word == "morg" || word == "früh" || word == "frühs" || word == "frühstück" || word == "frühmorgens";
  }
  return marked;
}

bool any(const PerSlot<bool>& slots) { return std::ranges::count(slots, true) > 0; }

void add(const PerSlot<bool>& others, PerSlot<bool>& slots) {
  for (std::size_t slot = 0; slot < slots.size(); ++slot) slots[slot] |= others[slot];
}

bool means_daily(std::string_view word) {
  return word.starts_with("tägl") || word == "tgl" || word == "tag" || word == "d";
}
bool means_weekly(std::string_view word) {
  constexpr std::array words{"woche", "wo", "wö", "wöch", "wchtl", "wtl", "monat"};
  return word.starts_with("wöchentl") || word.starts_with("monatl") || is_one_of(word, words);
}
bool means_times(std::string_view word) { return word == "x" || word == "mal"; }

// What a number counts or measures, in one word for all that means the same. A pen counts as the units in it: "10 IE,
// 1 Pen montags" is a new pen on Mondays.
std::string_view unit(std::string_view word) {
  constexpr std::array measures{"mg", "µg", "mcg", "g", "ml"};
  constexpr std::array units{"ie", "einheit", "einheiten", "pen", "fertigpen"};
  constexpr std::array syringes{"spritze", "fertigspritze", "fs", "injektion", "amp", "ampulle", "ampullen"};
  constexpr std::array pieces{"tbl", "tabl",   "tab",     "tablette", "tabletten", "filmtablette", "filmtabletten",
                              "kps", "kapsel", "kapseln", "tr",       "trpf",      "gtt",          "tropfen",
                              "btl", "beutel", "hub",     "hübe",     "stück",     "stk",          "zäpfchen"};
  if (word == "tts" || word.find("pflaster") != std::string_view::npos) return "pflaster";
  if (is_one_of(word, measures)) return word;
  if (is_one_of(word, units)) return "ie";
  if (is_one_of(word, syringes)) return "spritze";
  return is_one_of(word, pieces) ? "stück" : "";
}

// By its place from Monday on.
std::optional<std::size_t> weekday(std::string_view word) {
  constexpr std::array<std::string_view, 7> names{"montag",  "dienstag", "mittwoch", "donnerstag",
                                                  "freitag", "samstag",  "sonntag"};
  if (word == "sonnabend" || word == "sonnabends") return 5;
  for (std::size_t day = 0; day < names.size(); ++day)
    if (word == names[day] || word == names[day].substr(0, 2) ||
        (word.ends_with('s') && word.substr(0, word.size() - 1) == names[day]))
      return day;
  return std::nullopt;
}

// Reads the texts of a plan for as long as they hold nothing but doses, when these are taken, and a few words that
// change neither. Any other word may turn the meaning round ("außer montags", "montags Pause"), and ends the reading.
class PlainWords {
 public:
  // The medicine's own name changes nothing, as in "1 Metex 15 mg montags". What follows its first word may.
  PlainWords(std::string_view timing, std::string_view name) : name_(next_word(name)), pattern_(read_pattern(timing)) {
    read(timing);
  }

  void read(std::string_view text) {
    while (plain_) {
      between_ = text.substr(0, text.find_first_not_of(" .,;:!()+&/="));
      text.remove_prefix(between_.size());
      joined_ |= stands_between(",+&/");
      is_apart_ |= stands_between(",;+&");
      if (text.empty()) break;
      if (is_digit(text.front()))
        read_number(text);
      else if (text.front() == '-')
        range_ = last_day_.has_value(), text.remove_prefix(1);
      else
        read_word(text);
    }
    plain_ &= !range_;
  }

  // None where "Mo" and "Mi" may also be "morgens" and "mittags", or "fr" "früh", as in "früh, mi" and "mo und abends".
  std::bitset<7> weekdays() const {
    const std::bitset<7> monday_wednesday(0b101), friday(0b10000);
    const bool may_be_slots = (days_ & ~monday_wednesday).none() || days_ == friday;
    const bool sure = !may_be_slots || written_out_ || weekly_ || (any(slots_) && !may_list_slots_);
    return plain_ && !is_daily() && sure && every_ % 7 == 0 ? days_ : std::bitset<7>();
  }

  // 1 unless the texts plainly say more. "2 Tbl. pro Woche" may be one on two days, and "alle 2 Tage 1, alle 2 Tage 2"
  // is for all.
  int days_apart() const {
    if (!plain_ || daily_ || has_several() || (days_.any() && weekdays().count() != 1)) return 1;
    const int days = every_ > 0 ? every_ : weekly_ && (count_ == "1" || !several_) ? (monthly_ ? 28 : 7) : 1;
    return days_.any() ? std::max(days - 6, 1) : days;  // the last one may have been late
  }

  auto amounts() const { return std::ranges::count_if(doses_, has_amount); }

  // Not "6 Tbl. wöchentlich", which may be one on six days
  bool is_clear() const { return plain_ && (!weekly_ || days_.any() || days_apart() > 1); }
  bool leaves_days_open() const { return plain_ && !daily_ && !weekly_ && days_.none() && every_ == 0; }

  // "2 Tabletten", "täglich", "alle 3 Tage"
  bool names_dose() const {
    return !doses_.front().units.empty() || every_ > 0 || ((daily_ || has_time_) && !several_);
  }

  // "mittwochs 7,5 mg", and "mittwochs" where the dose stands elsewhere
  bool names_days(bool has_dosage) const {
    return ((daily_ && !has_time_) || std::ranges::any_of(doses_, &Dose::has_days)) &&
           (!doses_.front().units.empty() || !count_.empty() || has_dosage);
  }

  // Also of the frequency, as in "1 Tablette" with "abends"
  PerSlot<bool> slots() const { return plain_ ? slots_ : PerSlot<bool>(); }

  // At the timing's front or behind plain words. Of several, each counts.
  const std::optional<Pattern>& pattern() const { return pattern_; }

 private:
  struct Dose {
    std::vector<std::string_view> units;  // "1 Tbl. 5 mg" has two, and "Fr" of "1 Tbl. Mo, Fr" none
    bool has_days = false;
  };

  static bool has_amount(const Dose& dose) { return !dose.units.empty(); }
  bool has_several() const { return amounts() > 1; }

  // "1 Tbl., montags 2 Tbl.": one of several doses is for the other days.
  bool is_daily() const {
    const auto is_for_all_days = [](const Dose& dose) { return has_amount(dose) && !dose.has_days; };
    return daily_ || (has_several() && std::ranges::any_of(doses_, is_for_all_days));
  }

  bool stands_between(std::string_view signs) const { return between_.find_first_of(signs) != std::string_view::npos; }

  void read_number(std::string_view& rest) {
    follow({});
    plain_ &= !range_;
    last_day_.reset();
    may_have_unit_ = true;
    if (const auto pattern = read_pattern(rest)) {
      // "1 Tablette, 0-0-1" is one dose, "1 Tablette montags 2-0-0" are two.
      if (!doses_.back().units.empty() && (day_since_dose_ || any(slots_))) doses_.emplace_back();
      for (const char* unit : {"stück", "spritze", "ie"})  // what follows may only be a strength
        doses_.back().units.push_back(unit);
      is_apart_ = day_since_dose_ = false;
      if (doses_.size() == 1 || std::ranges::none_of(doses_, &Dose::has_days)) pattern_ = pattern_.value_or(*pattern);
      if (pattern_) add(pattern->marked, pattern_->marked);
      add(pattern->marked, slots_);
      rest = pattern->rest;
      return;
    }
    const auto number = take_number(rest, "0123456789.,/:");
    const auto word = next_word(rest);
    if (number.ends_with('.') && weekday(word)) return;  // "jeden 2. Montag"
    if (const int days = days_between(number, word); days > 0) {
      every_ = days;
      weekly_ |= days % 7 == 0;
      name_days();
      return skip(rest, word);
    }
    plain_ &= !number.ends_with('.') && std::ranges::count(number, '.') < 2;  // the others are dates
    if (means_times(word)) {
      skip(rest, word);
      skip_blanks(rest);
      several_ |= number != "1";
      if (!rest.empty() && is_digit(rest.front())) return;  // "3x 2,5 mg"
      // "1 Tbl., montags 2x", but not "15 mg montags, 1x wöchentlich"
      const bool is_dose = day_since_dose_ && !means_weekly(next_word(rest)) && next_word(rest) != "pro";
      plain_ &= !is_dose && (count_.empty() || count_ == number);
      count_ = number;
    } else if (word == "uhr" || word == "h" || number.find(':') != std::string_view::npos) {
      plain_ &= !has_time_;
      has_time_ = true;
    } else {
      plain_ &= !means_weekly(word);  // "1 Woche" is for how long
      several_ |= unit(word) == "stück" && number != "1" && number != "1/2";
      name_amount(word == "i" ? "ie" : unit(word));  // "20.000 I.E."
    }
  }

  // "alle 14 Tage", "alle 72 Std.", "jeden 2. Tag" and "14-tägig". "2 Wochen" alone is for how long.
  int days_between(std::string_view number, std::string_view word) const {
    const bool is_place = number.ends_with('.');
    if (is_place) number.remove_suffix(1);
    const int count = base::numbers::parse<int>(number).value_or(0);
    if (count > 999) return 0;
    if (word.starts_with("tägig") || (word.starts_with("tägl") && count % 7 == 0)) return count;  // no "10 täglich"
    if (word.starts_with("wöchentl")) return 7 * count;
    if (!after_every_) return 0;
    if (word == (is_place ? "tag" : "tage")) return count;
    if (word == (is_place ? "woche" : "wochen")) return 7 * count;
    if (word == "monate") return 28 * count;
    const bool in_hours = word.starts_with("stunde") || word == "std" || word == "h";
    return in_hours && count % 24 == 0 ? count / 24 : 0;
  }

  // "1 Spritze 15 mg (0,3 ml)" and "3 Tbl. à 2,5 mg = 7,5 mg" are one dose, "1 Tbl., montags 2 Tbl." are two. Nobody
  // takes a part of a syringe on other days: "1 Spritze, 15 mg montags" and "1 Spritze montags 15 mg" are one.
  void name_amount(std::string_view unit) {
    if (unit.empty()) unit = "stück";
    const auto& units = doses_.back().units;
    const std::string_view first = units.empty() ? "" : units.front();
    const bool is_inside = (first == "spritze" || first == "ie") && unit != "stück";
    const bool goes_on = is_apart_ ? is_inside && units.size() == 1 && first == "spritze" && !day_since_dose_
                                   : is_inside || !day_since_dose_;
    if (!units.empty() && !stands_between("=") && (is_one_of(unit, units) || !(goes_on || stands_between("("))))
      doses_.push_back({{}, stands_between("+") && doses_.back().has_days});
    doses_.back().units.push_back(unit);
    is_apart_ = day_since_dose_ = false;
  }

  void read_word(std::string_view& rest) {
    constexpr std::array known{"nur",         "jeden",    "jede", "immer", "am",   "um",  "uhr", "h",
                               "und",         "u",        "x",    "pro",   "die",  "zum", "zur", "mal",
                               "alle",        "à",        "a",    "je",    "oral", "sc",  "zu",  "mtx",
                               "methotrexat", "nüchtern", "vor",  "nach",  "dem",  "den"};
    constexpr std::array sides{"bds", "beidseits", "beide",  "re",   "rechts", "rechtes",  // "re. Auge 1-0-1"
                               "li",  "links",     "linkes", "auge", "augen"};
    constexpr std::string_view letters_of_routes_and_units = "cegimopsv";  // "s.c.", "i.E."
    const auto word = take_while(rest, is_letter);
    if (word.empty() || rest.starts_with("-tag")) return void(plain_ = false);  // "1 Tbl.*", "MTX-Tag"
    const bool is_each = std::exchange(after_every_, word == "alle" || word == "jeden" || word == "jede");
    if (word == "und" || word == "u")
      joined_ = is_apart_ = true;
    else
      follow(word);
    if (const auto day = weekday(word)) return name_day(*day, is_each || word.size() > 2);
    plain_ &= !range_;
    range_ = word == "bis" && last_day_;
    if (range_) return;
    last_day_.reset();
    const auto slots = read_words({word});
    if (means_daily(word)) {
      daily_ = true;
    } else if ((word == "nicht" && means_daily(next_word(rest))) || (word == "sonst" && next_word(rest) == "nichts")) {
      skip(rest, next_word(rest));
    } else if (means_weekly(word)) {
      weekly_ = true;
      monthly_ |= word.starts_with("monat");
      name_days();
    } else if (any(slots)) {
      name_slots(slots);
      is_apart_ = true;
    } else if (unit(word) == "pflaster" && !may_have_unit_) {
      name_amount("pflaster");  // "alle 72 Std. Pflaster wechseln"
    } else if (!unit(word).empty()) {
      plain_ &= may_have_unit_;
    } else if (word.size() == 1 && letters_of_routes_and_units.find(word[0]) != std::string_view::npos) {
      return;
    } else {
      const auto& units = doses_.front().units;
      const bool is_taking = word == "nehmen" || word == "einnehmen" || word == "geben" || word == "spritzen";
      const bool is_meal = word == "essen" || word == "mahlzeiten", is_change = word == "wechsel" || word == "wechseln";
      plain_ &= is_one_of(word, known) || is_one_of(word, sides) || word == name_ ||
                (is_meal && doses_.size() == 1) ||                                // no ", montags vor dem Essen"
                (is_change && (units.empty() || units.front() == "pflaster")) ||  // of a patch
                (word == "im" && next_word(rest) == "monat") ||                   // no "im Wechsel"
                (is_taking && !may_have_unit_ && (weekly_ || every_ > 0 || days_.any()));  // "1x wöchentlich spritzen"
    }
    may_have_unit_ = false;
  }

  // Notes a list of a weekday and a slot in which the day may be a slot, too: by the order of the day.
  void follow(std::string_view word) {
    const auto slots = read_words({word});
    const auto slot = static_cast<std::size_t>(std::ranges::find(slots, true) - slots.begin());
    const bool is_day = weekday(word).has_value();
    const auto place = is_day       ? std::optional<std::size_t>(word == "mi")
                       : any(slots) ? std::optional(slot)
                                    : std::nullopt;
    may_list_slots_ |= joined_ && last_place_ && place && last_is_day_ != is_day && *last_place_ < *place;
    last_place_ = place;
    last_is_day_ = is_day;
    joined_ = false;
  }

  void name_day(std::size_t day, bool written_out) {
    if (!range_) before_range_ = days_, joined_days_.reset();
    joined_days_.set(day);
    if (joined_days_.count() > 2)
      days_ = before_range_ | joined_days_;  // "Mo-Mi-Fr" names each
    else
      for (std::size_t between = range_ ? *last_day_ : day; between != day; between = (between + 1) % 7)
        days_.set(between);
    days_.set(day);
    last_day_ = day;
    range_ = false;
    written_out_ |= written_out;
    name_days();
  }

  void name_days() {
    const Dose& last = doses_.back();
    if (!last.units.empty() && !day_since_dose_ && (is_apart_ || last.has_days)) doses_.emplace_back();
    doses_.back().has_days = day_since_dose_ = true;
    is_apart_ = may_have_unit_ = false;
    day_since_slots_ |= any(slots_);
  }

  // "morgens, montags abends" is no medicine for Mondays.
  void name_slots(const PerSlot<bool>& named) {
    plain_ &= !day_since_slots_ || named == slots_;
    add(named, slots_);
  }

  const std::string_view name_;
  std::optional<Pattern> pattern_;
  std::vector<Dose> doses_{1};
  PerSlot<bool> slots_{};
  std::bitset<7> days_;
  int every_ = 0;           // how many days, where a number says it
  std::string_view count_;  // of "1x wöchentlich", which may stand in both texts
  bool several_ = false, daily_ = false, weekly_ = false, monthly_ = false, has_time_ = false, written_out_ = false;

  // Where the reading stands
  bool plain_ = true;
  std::string_view between_;             // right before this place
  std::optional<std::size_t> last_day_;  // right before this place
  std::bitset<7> joined_days_, before_range_;
  bool range_ = false, may_have_unit_ = false, after_every_ = false;
  bool is_apart_ = false, day_since_dose_ = false, day_since_slots_ = false;
  std::optional<std::size_t> last_place_;
  bool last_is_day_ = false, joined_ = false, may_list_slots_ = false;
};

// Whether it may be for some days or for none, as "2 Tbl. MTX mittwochs" and "20 Tropfen bei Schmerzen" are. "20 mg
// 1 Woche, dann 10 mg" is for all.
bool may_skip_days(std::string_view text) {
  constexpr std::array conditions{"bei", "wenn", "falls", "max", "maximal", "höchstens", "abgesetzt", "stopp"};
  return std::ranges::any_of(words_of(text), [&](std::string_view word) {
    const auto before = text::trim(text.substr(0, static_cast<std::size_t>(word.data() - text.data())));
    const bool is_duration = word == "woche" && !before.empty() && is_digit(before.back());
    return weekday(word) || (means_weekly(word) && !is_duration) || is_one_of(word, conditions) ||
           word.starts_with("paus");
  });
}

// "Nicht nach 16 Uhr" is no time at which it is taken.
std::vector<minutes> times_in(std::string_view rest) {
  constexpr std::array limits{"nach", "vor", "bis", "ab"};
  std::vector<minutes> times;
  std::string_view before;
  while (!rest.empty()) {
    const auto number = take_while(rest, [](char c) { return is_digit(c) || c == ':' || c == '.'; });
    const auto word = take_while(rest, is_letter);
    if (!word.empty()) before = word;
    if (number.empty() && word.empty()) rest.remove_prefix(1);
    const auto hour = base::numbers::parse<int>(number.substr(0, number.find_first_of(":.")));
    if (!hour || !word.empty()) continue;
    skip_blanks(rest);
    const bool is_alone = rest.starts_with(',') && number.size() == 5 && number[2] == '.';  // "18.00"
    if (!is_alone && !rest.starts_with("uhr") && number.find(':') == std::string_view::npos) continue;
    if (!is_one_of(before, limits)) times.push_back(time_of_day(number).value_or(std::chrono::hours(*hour % 24)));
  }
  return times;
}

// "2x täglich", "3 mal am Tag", "3x 20 Tropfen tgl.", "3x1", "3x", but not "max. 3x tgl." and "1-2x täglich"
std::size_t doses_a_day(std::string_view rest, bool is_for_each_day) {
  constexpr std::array limits{"max", "maximal", "höchstens", "bis", "zu"};
  std::string_view before;
  for (char sign = ' '; !rest.empty();) {
    const auto word = take_while(rest, is_letter);
    if (!word.empty()) before = word;
    const auto number = take_while(rest, is_digit);
    if (number.empty()) {
      if (word.empty()) sign = rest.front(), rest.remove_prefix(1);
      continue;
    }
    if (sign == '-' || is_one_of(before, limits) || !means_times(next_word(rest))) continue;
    const auto each = rest.find_first_not_of(" xmal");
    if (is_for_each_day && each != std::string_view::npos && (is_digit(rest[each]) || rest[each] == ','))
      return base::numbers::parse<std::size_t>(number).value_or(0);
    auto behind = words_of(rest.substr(0, rest.find_first_of(",;()")));
    behind.erase(behind.begin());
    if (!behind.empty() && !means_daily(behind.front())) behind.erase(behind.begin());  // "am Tag", "Tropfen tgl."
    if (!behind.empty() && means_daily(behind.front())) return base::numbers::parse<std::size_t>(number).value_or(0);
  }
  return 0;
}

// Insulin is planned in doses that stand apart, as "8-6-8 IE, 14 IE z.N." and "10 IE, abends 8 IE" are, which begins in
// the morning. Of tablets, such a part says the same again: "0-0-1 (1 Tbl. zur Nacht)", "1 - 2 abends".
PerSlot<bool> read_insulin(const std::vector<std::string>& parts) {
  const auto is_dose = [](std::string_view part) {
    constexpr std::array units{"ie", "i", "einheit", "einheiten"};  // "I.E.", but no "1 Pen"
    constexpr std::array others{"e", "s", "c", "zur", "zum"};
    const auto words = words_of(part);
    return part.find_first_of("123456789") != std::string_view::npos && !read_pattern(part) &&
           std::ranges::find_first_of(words, units) != words.end() &&
           std::ranges::all_of(words, [&](std::string_view word) {
             return is_one_of(word, units) || any(read_words({word})) || is_one_of(word, others);
           });
  };
  const bool begins_alone = is_dose(parts.front()) && !any(read_words(words_of(parts.front())));
  PerSlot<bool> slots{};
  for (const std::string& part : parts) {
    if (!is_dose(part)) continue;
    const auto named = read_words(words_of(part));
    add(named, slots);
    // "4 IE + 6 IE abends" is one dose of two insulins.
    slots[0] |= begins_alone && any(named) && is_letter(text::trim(part).front());
  }
  return slots;
}

bool is_on_demand(const std::vector<std::string_view>& words) {
  for (std::size_t at = 0; at < words.size(); ++at)
    if (words[at].starts_with("bedarf") || words[at] == "bed" ||
        (words[at] == "b" && at + 1 < words.size() && words[at + 1] == "b"))
      return true;
  return false;
}

// "1 Tablette, bei Bedarf": it says so of what stands before it.
bool is_only_on_demand(std::string_view part) {
  constexpr std::array words{"nur", "bei", "b", "bed", "bedarf"};
  const auto said = words_of(part);
  return is_on_demand(said) && part.find_first_of("0123456789") == std::string_view::npos &&
         std::ranges::all_of(said, [&](auto word) { return is_one_of(word, words); });
}

std::vector<std::string> parts_of(std::string text) {
  for (const char* joint : {" und ", " u. ", " / ", " - "}) text = text::replace_all(std::move(text), joint, "\n");
  for (std::size_t at = 0; at < text.size(); ++at) {
    const bool decimal = at > 0 && is_digit(text[at - 1]) && at + 1 < text.size() && is_digit(text[at + 1]);
    // A point ends a sentence where no word is shortened by it.
    const auto last =
        text[at] == '.' ? words_of(std::string_view(text).substr(0, at)) : std::vector<std::string_view>();
    if ((std::string_view(",;()+").find(text[at]) != std::string_view::npos && !decimal) ||
        (!last.empty() && any(read_words({last.back()}))))
      text[at] = '\n';
  }
  return text::split(text, '\n');
}

// Beside "täglich" and "vor dem Essen" another text may say when: "1-0-1", "1 Tbl. abends" and "2x täglich 1 Tbl.", but
// not "1 Tbl., abends ½", whose first dose is for the morning.
std::size_t named_doses(const std::string& text, std::string_view name) {
  if (const auto pattern = read_pattern(text)) return std::ranges::count(pattern->marked, true);
  if (may_skip_days(text) || !times_in(text).empty()) return 0;
  const PlainWords words(text, name);
  const auto slots = std::ranges::count(words.slots(), true);
  return slots == 0 ? doses_a_day(text, false) : words.amounts() <= slots ? slots : 0;
}

// Whether it names no time of the day, no condition, and no more doses than the other text. "2x" alone is only read as
// two doses with a comma behind it.
bool leaves_time_open(const std::string& text, std::string_view name, std::size_t to_doses) {
  const auto words = words_of(text);
  return to_doses > 0 && !PlainWords(text, name).pattern() && !any(read_words(words)) && times_in(text).empty() &&
         !is_on_demand(words) && !may_skip_days(text) && doses_a_day(text + ",", true) <= to_doses;
}

}  // namespace

Reading read(const models::medication::Medication& medication) {
  std::string text = plain(medication.timing), how_often = plain(medication.frequency.value_or(""));
  const std::string name = plain(medication.name);
  if (text::trim(text).empty() || leaves_time_open(text, name, named_doses(how_often, name)))
    std::swap(text, how_often);
  const std::string dosage = plain(medication.dosage);  // which may be "15 mg 1x wöchentlich"
  // "92/55/22 µg" beside "1x täglich" is a strength.
  const bool is_strength = read_pattern(dosage) && medication.dosage.find('/') != std::string::npos &&
                           medication.dosage.find('-') == std::string::npos;
  const std::string others = text + ", " + how_often;
  if (const auto doses = named_doses(dosage, name);
      doses > 0 && (text::trim(text).empty() || (!is_strength && leaves_time_open(others, name, doses))))
    text = dosage, how_often = others;
  Reading reading;
  PlainWords plain_words(text, name);
  plain_words.read(how_often);
  PlainWords words_of_dosage(dosage, name);
  const bool is_weekly = plain_words.days_apart() == 7;
  if (is_weekly) words_of_dosage.read("wöchentlich");  // then "15 mg Mo" is for Mondays
  const bool leaves_days_open = plain_words.leaves_days_open() || (is_weekly && words_of_dosage.weekdays().any());
  const PlainWords& on_days = leaves_days_open && words_of_dosage.is_clear() ? words_of_dosage : plain_words;
  reading.weekdays = on_days.weekdays().any() ? on_days.weekdays() : ~std::bitset<7>();
  reading.days_apart = on_days.days_apart();

  // What is taken on demand is not due.
  const auto parts = parts_of(text);
  const auto on_demand = [](const std::string& part) { return is_on_demand(words_of(part)); };
  std::string regular;
  for (const std::string& part : parts)
    if (!on_demand(part)) regular += part + ", ";
  const auto words = words_of(regular);
  const auto insulin = std::ranges::any_of(parts, is_only_on_demand) ? PerSlot<bool>() : read_insulin(parts);
  if (const auto pattern = plain_words.pattern()) {
    reading.slots = pattern->marked;
    reading.clock = pattern->clock;
    reading.source = Source::pattern;
    // "10 Tropfen 1-0-1, 20 Tropfen zur Nacht"
    if (!read_pattern(text)) add(read_words(words), reading.slots);
    add(insulin, reading.slots);
    return reading;
  }

  const auto parts_of_frequency = parts_of(how_often);
  const bool all_on_demand =
      std::ranges::any_of(parts, is_only_on_demand) || std::ranges::any_of(parts_of_frequency, is_only_on_demand);

  const std::string both = regular + how_often;
  reading.times = times_in(both);
  const auto all_words = words_of(both);
  reading.every_few_hours =
      std::ranges::any_of(all_words,
                          [](auto word) { return word.find("stünd") != std::string_view::npos || word == "stdl"; }) ||
      (is_one_of("alle", all_words) && std::ranges::any_of(all_words, [](auto word) {
         return word.starts_with("stunde") || word == "std" || word == "h";
       }));
  const bool is_for_each_day = !may_skip_days(text + " " + how_often);
  reading.doses_a_day = std::max(doses_a_day(regular, is_for_each_day), doses_a_day(how_often, is_for_each_day));

  constexpr std::array<PerSlot<bool>, 5> by_count{PerSlot<bool>{},
                                                  {true, false, false, false},
                                                  {true, false, true, false},
                                                  {true, true, true, false},
                                                  {true, true, true, true}};
  reading.slots = read_words(words);
  if (!any(reading.slots) && reading.doses_a_day < 2) reading.slots = plain_words.slots();
  if (any(reading.slots)) {
    add(insulin, reading.slots);
    reading.source = Source::words;
    // "3x tgl. 20 Tr., abends 30 Tr.", but not "2x tgl. bis Freitag, dann abends"
    const auto all_day = by_count[std::min(doses_a_day(regular, false), by_count.size() - 1)];
    auto with_named = all_day;
    add(reading.slots, with_named);
    if (reading.slots != all_day && with_named == all_day && any(plain_words.slots()) && reading.times.empty())
      reading.slots = all_day, reading.source = Source::count;
  } else if (!all_on_demand) {
    std::string regular_frequency;
    for (const std::string& part : parts_of_frequency)
      if (!on_demand(part)) regular_frequency += part + ", ";
    const auto times = times_in(regular);
    auto count = times.empty() ? doses_a_day(regular, is_for_each_day) : 0;
    if (reading.times.empty() && is_for_each_day) count = std::max(count, doses_a_day(regular_frequency, true));
    reading.slots = by_count[std::min(count, by_count.size() - 1)];
    const bool is_morning = std::ranges::any_of(times, [](minutes time) {
      return nearest_slot(time, {true, true, true, true}) == 0;
    });
    const bool has_dose = text.starts_with('1') || on_days.names_days(!medication.dosage.empty()) ||
                          (is_for_each_day && plain_words.names_dose());
    if (count == 0 && has_dose && !on_demand(parts.front()) && (times.empty() || is_morning))
      reading.slots = any(on_days.slots()) ? on_days.slots() : by_count[1];  // "15 mg montags abends" as the dosage
    if (any(reading.slots))
      reading.source = Source::count;
    else if (is_one_of("schlafengehen", words))
      reading.slots[3] = true, reading.source = Source::words;
  }
  return reading;
}

}  // namespace business::timing_text
