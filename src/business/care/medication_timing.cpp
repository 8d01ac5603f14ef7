#include "business/care/medication_timing.h"

#include <algorithm>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"

namespace business::medication_timing {
namespace {

namespace text = base::text;
using namespace std::chrono_literals;
using std::chrono::minutes;

constexpr std::string_view number_characters = "0123456789.,/";

void skip_blanks(std::string_view& rest) { rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size())); }

std::string_view take_while(std::string_view& rest, auto belongs) {
  const auto end = std::ranges::find_if_not(rest, belongs);
  const std::string_view taken(rest.begin(), end);
  rest.remove_prefix(taken.size());
  return taken;
}

// One form for all dashes, blanks and fractions. Of a number, only whether it is above 0 counts.
std::string plain(std::string_view timing) {
  std::string plain = text::lower(timing);
  for (const char* dash : {"–", "—", "\u2011"}) plain = text::replace_all(std::move(plain), dash, "-");
  for (const char* blank : {"\u00A0", "\u202F", "\t", "\n"}) plain = text::replace_all(std::move(plain), blank, " ");
  for (const char* fraction : {"½", "¼", "¾", "⅓", "⅔"}) plain = text::replace_all(std::move(plain), fraction, "1/2");
  return plain;
}

// Three or four numbers joined by "-". Behind each may stand a word, and behind the last anything.
std::optional<PerSlot<bool>> read_pattern(std::string_view rest) {
  PerSlot<bool> marked{};
  std::size_t places = 0;
  bool has_number = false;
  while (places < marked.size()) {
    skip_blanks(rest);
    const auto number = take_while(rest, [](char c) { return number_characters.find(c) != std::string_view::npos; });
    if (number.empty() && !rest.empty() && rest.front() != '-') break;
    has_number |= !number.empty();
    marked[places++] = number.find_first_of("123456789") != std::string_view::npos;
    skip_blanks(rest);
    if (!number.empty()) take_while(rest, [](char c) { return c != ' ' && c != '-'; });
    skip_blanks(rest);
    if (!rest.starts_with('-')) break;
    rest.remove_prefix(1);
  }
  return has_number && places >= 3 ? std::optional(marked) : std::nullopt;
}

// Whatever is not ASCII is a letter here, but for quotation marks, which nobody writes into a plan.
bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c & 0x80); }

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

PerSlot<bool> read_words(const std::vector<std::string_view>& words) {
  PerSlot<bool> marked{};
  for (const std::string_view word : words) {
    constexpr PerSlot<std::string_view> beginnings{"morgen", "mittag", "abend", "nacht"};
    for (std::size_t slot = 0; slot < marked.size(); ++slot) marked[slot] |= word.starts_with(beginnings[slot]);
    marked[0] |= word == "früh" || word == "frühstück" || word == "frühmorgens";
  }
  return marked;
}

// "18 Uhr", "12 und 18 Uhr", "18:00"
bool begins_with_time(std::string_view plain, const std::vector<std::string_view>& words) {
  const auto unit = std::ranges::find_if(words, [](auto word) { return word != "und" && word != "bis"; });
  if (unit != words.end() && *unit == "uhr") return true;
  const auto digits = plain.substr(0, plain.find_first_not_of("0123456789.:"));
  return base::dates::parse_time(text::replace_all(std::string(digits), ".", ":")).has_value();
}

// How far a time of day is from a slot, going back to its end or on to its beginning, also across midnight.
minutes distance(minutes time, const DaySlot& slot) {
  if (slot.from <= time && time < slot.until) return 0min;
  const auto within_a_day = [](minutes span) { return (span + 24h) % 24h; };
  return std::min(within_a_day(time - slot.until), within_a_day(slot.from - time));
}

std::size_t nearest_slot(minutes time, const PerSlot<bool>& of) {
  // Of two equally near, the later one is that which still lies ahead. Seen from the time on, it comes first.
  PerSlot<std::size_t> places{0, 1, 2, 3};
  std::ranges::rotate(places, std::ranges::find_if(places, [&](auto place) { return time < day_slots[place].until; }));
  const auto key = [&](std::size_t place) { return std::pair(!of[place], distance(time, day_slots[place])); };
  return *std::ranges::min_element(places, {}, key);
}

// "1 Tablette um 18 Uhr" is none for the morning. "Nicht nach 16 Uhr" is no time at which it is taken.
bool has_only_later_times(std::string_view rest) {
  constexpr std::array limits{"nach", "vor", "bis", "ab"};
  std::string_view before;
  bool later = false;
  while (!rest.empty()) {
    const auto number = take_while(rest, [](char c) { return (c >= '0' && c <= '9') || c == ':' || c == '.'; });
    const auto word = take_while(rest, is_letter);
    if (!word.empty()) before = word;
    if (number.empty() && word.empty()) rest.remove_prefix(1);
    const auto hour = base::numbers::parse<int>(number.substr(0, number.find_first_of(":.")));
    if (!hour || !word.empty()) continue;
    skip_blanks(rest);
    if (!rest.starts_with("uhr") && number.find(':') == std::string_view::npos) continue;
    if (std::ranges::count(limits, before) > 0) continue;
    if (nearest_slot(std::chrono::hours(*hour), {true, true, true, true}) == 0) return false;
    later = true;
  }
  return later;
}

}  // namespace

PerSlot<bool> slots_of(std::string_view timing) {
  const std::string text = plain(timing);
  if (const auto pattern = read_pattern(text)) return *pattern;
  const auto words = words_of(text);
  auto marked = read_words(words);
  if (std::ranges::count(marked, true) == 0)
    marked[0] = text.starts_with('1') && !begins_with_time(text, words) && !has_only_later_times(text);
  return marked;
}

base::dates::Date day_of(std::size_t slot, base::dates::DateTime now) {
  return base::dates::day_of(slot == 0 ? now : now - day_slots.front().from);
}

minutes since_day_began(std::size_t slot, base::dates::DateTime now) {
  return date::floor<minutes>(now - date::local_days(day_of(slot, now)));
}

PerSlot<std::optional<Window>> planned(const models::medication::Medication& medication) {
  PerSlot<std::optional<Window>> windows;
  const auto pattern = medication.scheduled_time ? read_pattern(plain(medication.timing)) : std::nullopt;
  const PerSlot<bool> marked =
      medication.scheduled_time ? pattern.value_or(PerSlot<bool>{}) : slots_of(medication.timing);
  for (std::size_t slot = 0; slot < day_slots.size(); ++slot)
    if (marked[slot]) windows[slot] = Window{day_slots[slot].from, day_slots[slot].until, day_slots[slot].word};
  if (!medication.scheduled_time) return windows;

  const minutes time = medication.scheduled_time->since_midnight;
  const std::size_t slot = nearest_slot(time, marked);
  // What is given after midnight for the slot of the day before comes a day later.
  const minutes midnight = slot != 0 && time < day_slots.front().from ? 24h : 0h;
  windows[slot] = Window{midnight + std::max(time - 15min, 0min), midnight + std::min<minutes>(time + 16min, 24h),
                         base::dates::format(*medication.scheduled_time)};
  return windows;
}

}  // namespace business::medication_timing
