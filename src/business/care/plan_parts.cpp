#include "business/care/plan_parts.h"

#include <algorithm>
#include <array>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "base/text.h"
#include "business/care/plan_words.h"

namespace business::plan_parts {
namespace {

using medication_timing::PerSlot;
using plan_words::Means, plan_words::patch, plan_words::Word;

constexpr double marked = -1;  // the "1" of "1-0-0" beside "4 Tabletten"

class Reader {
 public:
  Reader(std::string_view text, std::string_view name, int field, std::vector<Part>& parts)
      : words_(plan_words::words_of(text, name)), field_(field), parts_(parts) {
    begin();
    read_condition();
    while (at_ < words_.size()) read_word();
    end();
  }

 private:
  const Word& word(std::size_t at) const {
    static const Word none{.means = Means::sign};
    return at < words_.size() ? words_[at] : none;
  }
  Means means(std::size_t at) const { return word(at).means; }
  template <class... Some>
  bool is_any(std::size_t at, Some... some) const {
    return ((means(at) == some) || ...);
  }
  bool is_word(std::size_t at, const char* letters) const { return base::text::same_letters(word(at).typed, letters); }
  // Behind "zum" and "einschl."
  std::size_t behind_small_words(std::size_t at) const {
    while (means(at) == Means::nothing || word(at).is('.')) ++at;
    return at;
  }
  // Behind "2", "2." and "2 bis 3"
  std::size_t behind_numbers(std::size_t at) const {
    if ((word(at + 1).is('-') || means(at + 1) == Means::from_to) && means(at + 2) == Means::number) at += 2;
    return word(at + 1).is('.') ? at + 2 : at + 1;
  }

  void begin() {
    part_ = {.field = field_};
    heard_.clear();
    is_behind_part_of_day_ = is_negated_ = has_span_ = has_sum_ = false;
    taken_away_ = {};
    first_ = at_;
  }

  void end() {
    const bool has_words = std::any_of(words_.begin() + first_, words_.begin() + std::min(at_, words_.size()),
                                       [](const Word& one) { return one.means != Means::sign; });
    if (has_words) {
      settle();
      parts_.push_back(part_);
    }
    begin();
  }

  void settle() {
    Part& part = part_;
    std::size_t first = first_, last = std::min(at_, words_.size());
    const std::string_view all_typed(word(first).typed.data(), word(last - 1).end());
    // The amounts around them are no words that anybody has to read again.
    while (first < last && is_amount(first) &&
           !(means(first) == Means::number && is_any(behind_numbers(first), Means::times, Means::days, Means::hours)))
      ++first;
    while (last > first && is_amount(last - 1) && (!word(last - 1).is(')') || is_amount(last - 2))) --last;
    if (list_ && part.weekdays.any()) first = *std::exchange(list_, {}), part.leaves_out = true;
    if (first == last && (part.leaves_out || !part.is_known)) first = first_, last = std::min(at_, words_.size());
    if (first < last) part.typed = {word(first).typed.data(), word(last - 1).end()};
    for (; first < last; ++first) part.has_span |= is_span(first);

    // "1 Spritze 0,4 ml montags 0,6 ml": more doses than times are for different days.
    const auto times = std::ranges::count(part.slots, true) + std::ssize(part.times_of_day);
    if (std::ssize(part.doses) > times && !has_sum_ && differ(part.doses, part.doses, false)) part.is_known = false;
    if (heard(Means::complaint) && !heard(Means::condition)) part.is_known = false;  // "montags RR"
    if (heard(Means::change) && part.every > 7) part.is_known = false;               // a bottle or an ampoule
    part.is_for_other_days =
        heard(Means::otherwise) && std::ranges::any_of(part.doses, [](auto& dose) { return dose.number > 0; });
    if (part.is_for_other_days || (heard(Means::otherwise) && (part.names_slots() || part.is_daily)))
      part.otherwise = all_typed;
    part.is_more = heard(Means::more);
    if (part.is_more && part.doses.empty()) part.doses.emplace_back();
    part.is_on_demand =
        all_on_demand_ ||
        (part.is_known && (heard(Means::demand) || (heard(Means::condition) && heard(Means::complaint))));
    part.is_complaint = part.is_on_demand && !all_on_demand_ && !heard(Means::demand);

    if (part.is_daily) part.a_day = std::max(part.a_day, part.count);
    if (part.every > 1 && part.count > 1 && !part.is_daily) part.leaves_days_open = true, part.every = 0;
    part.leaves_days_open |= taken_away_.is_daily && !part.is_known;  // "nicht täglich"
    part.leaves_out |= taken_away_.has_days() ||
                       ((heard(Means::condition) || heard(Means::demand)) && !part.is_known) ||
                       // "1-½-1-½ im Wechsel", "Wechsel nach 72 Std."
                       (heard(Means::change) && (part.has_pattern || has_span_) && !part.has_days());
    part.has_limit = taken_away_.count > 0 || taken_away_.is_daily;
    if (in_remark_) part = {.field = field_, .typed = part.typed, .leaves_out = part.has_days()};
  }
  // "21 Tage", "1. Woche", "ab 08.01." and "bis Montag", but not "jeden Tag" and "ab 8 Uhr"
  bool is_span(std::size_t at) const {
    if (means(at) == Means::number) return means(behind_numbers(at)) == Means::days;
    return means(at) == Means::date ||
           (means(at) == Means::from_to && means(behind_small_words(at + 1)) == Means::weekday);
  }
  bool is_amount(std::size_t at) const { return is_any(at, Means::number, Means::unit, Means::sign); }

  // "05.01.2027 um" 8 Uhr
  bool follows_date() const {
    std::size_t before = at_ - 1;
    while (means(before) == Means::nothing) --before;
    return means(before) == Means::date;
  }

  // What "nicht" takes away is read all the same.
  Part& said() { return is_negated_ ? taken_away_ : part_; }
  bool heard(Means some) const { return heard_.contains(some); }

  void read_word() {
    const Word& one = word(at_);
    Part& part = said();
    switch (one.means) {
      case Means::sign:
      case Means::joint:
        return read_joint();
      case Means::number:
        if (!read_pattern()) read_number();
        return;
      case Means::every:
        return read_every();
      case Means::weekday:
        return read_weekdays();
      case Means::weekend:
        part.weekdays |= std::bitset<7>(0b1100000);
        part.has_clear_days = true;
        break;
      case Means::time:
        // "abends um 21 Uhr" and "8 Uhr morgens" are one dose; "vom 5.1. um 8 Uhr an" is none.
        if (!is_behind_part_of_day_ && !follows_date() &&
            means(means(at_ + 1) == Means::o_clock ? at_ + 2 : at_ + 1) != Means::part_of_day)
          part.times_of_day.emplace_back(static_cast<int>(one.number));
        break;
      case Means::bedtime:
        if (is_behind_part_of_day_) break;
        [[fallthrough]];
      case Means::part_of_day:
        part.named.at(static_cast<std::size_t>(one.number)) = true;
        if (!part.has_pattern) part.slots.at(static_cast<std::size_t>(one.number)) = true;
        is_behind_part_of_day_ = true;
        break;
      case Means::times:
        if (read_pattern()) return;
        break;
      case Means::meals:
        part.has_meals = true;
        break;
      case Means::meal:
        part.has_meal = true;
        break;
      case Means::rhythm:
        comes_every(one.number);
        break;
      case Means::days:
        // "1x" or "1 Tbl. pro Woche", but "2 Tbl. pro Woche" may be one on two days, and "5 Tage pro Woche" and "in der
        // Woche" are more than one. "Am Tag nach MTX" is no "täglich".
        if (at_ == first_ || (part.count == 0 && is_word(at_ + 1, "nach")))
          part_.is_known = false;
        else if (one.number > 1 && part.count == 0 &&
                 (has_span_ || part.doses.empty() ||
                  std::ranges::any_of(part.doses, [](auto& dose) { return dose.number > 1; })))
          part.leaves_days_open = true;
        else
          comes_every(one.number);
        break;
      case Means::condition:
      case Means::demand:
        // "1-0-1 bei Bedarf 1 mehr"
        if (!heard(Means::demand) && !heard(Means::condition) && !part_.doses.empty() && part_.says_how_often()) end();
        [[fallthrough]];
      case Means::complaint:
      case Means::change:
      case Means::more:
        heard_.insert(one.means);
        break;
      case Means::without:
        // "nicht geben" and "nicht mehr geben"
        part_.leaves_out |= means(means(at_ + 1) == Means::more ? at_ + 2 : at_ + 1) == Means::give;
        if (means(at_ + 1) != Means::more) part_.is_known = false;  // "nicht mehr als"
        [[fallthrough]];
      case Means::at_most:
        is_negated_ = true;
        break;
      case Means::instead:
        is_negated_ = false;
        break;
      case Means::from_to:
        read_from_to();
        break;
      case Means::beyond:
        beyond_ = at_ + 1;
        break;
      case Means::remark:
        end();
        in_remark_ = true;
        break;
      case Means::otherwise:
        // "an den übrigen Tagen", but not "andere Tabletten"
        if (const std::size_t next = behind_small_words(at_ + 1); one.number == 0)
          heard_.insert(Means::otherwise);
        else if (means(next) == Means::days)
          heard_.insert(Means::otherwise), at_ = next;
        else
          part_.is_known = false;
        break;
      case Means::leaves_out:
        part_.leaves_out = true;
        [[fallthrough]];
      case Means::device:
      case Means::unknown:
        if (means(at_ - 1) == Means::without) is_negated_ = false;  // "nicht zerkleinern 1-0-1"
        part_.is_known = false;
        break;
      default:
        break;
    }
    ++at_;
  }

  // "Bei Fieber oder Schmerzen: …" holds for all that follows, whatever the words.
  void read_condition() {
    std::size_t at = 0;
    while (is_any(at, Means::nothing, Means::date, Means::time, Means::o_clock, Means::from_to, Means::number,
                  Means::days))
      ++at;
    if (means(at) != Means::condition ||
        is_any(behind_small_words(at + 1), Means::part_of_day, Means::meal, Means::meals))
      return;
    while (at < words_.size() && !word(at).is(':') && !word(at).is(';') && !is_any(at, Means::unit, Means::remark))
      ++at;
    if (!word(at).is(':')) return;
    all_on_demand_ = true;
    at_ = at + 1;
    begin();
  }

  // Where a part ends, and where it goes on.
  void read_joint() {
    if (at_ == 0 && read_pattern()) return;
    const Word& joint = word(at_);
    bool ends = joint.is(';') || joint.is('!') || joint.is('\n') || (joint.is('.') && is_sentence_end());
    if (joint.is(',') || joint.is('+') || joint.is('&') || joint.means == Means::joint) {
      const bool is_sum = joint.is('+') && means(at_ + 1) == Means::number && !word(at_ + 2).is('-');
      has_sum_ |= is_sum;
      ends = (!goes_on_with_time() || (joint.is(',') && is_on_demand_up_to_joint())) && !is_sum;
      // "abends, 22 Uhr" is one dose.
      if (!joint.is(',') || !is_late(at_ - 1) || !is_late(at_ + 1)) is_behind_part_of_day_ = false;
    }
    const bool is_more = joint.is('+') || joint.is('/') || joint.means == Means::joint;
    const bool is_more_on_demand = is_more && is_any(at_ + 1, Means::condition, Means::demand);
    ends |= is_more_on_demand && part_.has_dose();
    if (joint.is('(')) ends = stands_apart_ = !is_known_up_to_bracket();
    if (joint.is(')')) ends = std::exchange(stands_apart_, false);
    if (joint.is('<') || joint.is('>')) beyond_ = at_ + 1;
    if (ends) end();
    ++at_;
    if (ends) first_ = at_;
    if (ends && is_more_on_demand) heard_.insert(Means::more);
  }
  bool is_sentence_end() const {
    const char next = at_ + 1 < words_.size() ? word(at_ + 1).typed.front() : ' ';
    if (at_ == 0 || word(at_ - 1).typed.size() <= 3 || next < 'A' || next > 'Z') return false;
    // "Wundkontr. Mo" and "Blutentn. Do" are appointments.
    constexpr std::array appointments{"kontr",    "entn",      "abn",      "term",   "bes",
                                      "verbandw", "verbandsw", "physioth", "fußpfl", "tagespfl"};
    const std::string before = base::text::lower(word(at_ - 1).typed);
    return std::ranges::none_of(appointments, [&](const char* one) { return before.ends_with(one); });
  }
  // "morgens, abends bei Bedarf"
  bool is_on_demand_up_to_joint() const {
    std::size_t at = at_ + 1;
    while (at < words_.size() && !word(at).is(',') && !word(at).is(';') && !is_any(at, Means::joint, Means::demand))
      ++at;
    return means(at) == Means::demand;
  }
  // An evening's or a night's, as the clock time behind it may be, too.
  bool is_late(std::size_t at) const {
    return (means(at) == Means::part_of_day && word(at).number >= 2) ||
           (means(at) == Means::time && word(at).number >= 17 * 60);
  }
  // "montags 8:00, 18:00"
  bool goes_on_with_time() const {
    return part_.names_slots() && !part_.has_pattern &&
           is_any(behind_small_words(at_ + 1), Means::part_of_day, Means::bedtime, Means::time);
  }
  // "an Dialysetagen (Mo, Mi, Fr)", but not "(Tochter kommt freitags)" and "(nicht täglich)"
  bool is_known_up_to_bracket() const {
    std::size_t at = at_;
    while (at < words_.size() && !word(at).is(')') &&
           !is_any(at, Means::unknown, Means::leaves_out, Means::demand, Means::condition, Means::without))
      ++at;
    return word(at).is(')');
  }

  // "ab Montag" and "bis 12.1." change nothing, but "von Mo-Fr" does.
  void read_from_to() {
    const std::size_t next = behind_small_words(at_ + 1);
    const bool is_range =
        is_word(at_, "von") && (means(next + 2) == Means::weekday || means(next + 3) == Means::weekday);
    if (is_any(next, Means::weekday, Means::days) && !is_range) at_ = next;
    // "25 mg zur Nacht, b.B. bis 50 mg" has a second dose.
    const bool is_another = heard(Means::demand) && word(first_ - 1).is(',') && is_word(at_, "bis") &&
                            means(behind_numbers(next)) != Means::times;
    if (!is_another) beyond_ = next;
    is_negated_ |= means(next) == Means::number && means(behind_numbers(next)) == Means::times;  // "bis zu 3x"
  }

  // "alle 3 Tage", "jeden 2. Montag", "alle 8 Stunden", "jede Mahlzeit"
  void read_every() {
    std::size_t at = behind_small_words(at_ + 1);
    int number = 1;
    if (means(at) == Means::number) {
      number = std::max(1, static_cast<int>(word(at).number));
      at = behind_numbers(at);
      if (is_any(at, Means::sign, Means::joint) && means(behind_small_words(at + 1)) == Means::number) list_ = at_;
    }
    const Word& what = word(at);
    Part& part = said();
    part.has_clear_days = true;  // "jeden Mi"
    part.has_meals |= what.means == Means::meal;
    if (what.means == Means::hours) part.a_day = std::max(part.a_day, 24 / number), comes_every(number / 24);
    if (what.means == Means::weekday) {
      // "jeden 1. Montag im Monat"
      const Word& span = word(behind_small_words(word(at + 1).is('/') ? at + 2 : at + 1));
      const bool is_monthly = span.means == Means::days && span.number > 7;
      comes_every(is_monthly ? span.number : number > 1 ? number * 7 : 0);
    }
    if (what.means == Means::days || what.means == Means::rhythm) comes_every(number * what.number);
    at_ = is_any(at, Means::hours, Means::days, Means::rhythm, Means::meal) ? at + 1 : at;
  }
  void comes_every(double days) {
    said().is_daily |= days == 1;
    said().every = std::max(said().every, static_cast<int>(days));
  }

  // "1-0-½", "12 IE-0-8 IE", "x-0-x" and "1--1", but also "1/0/1" and "1 0 1 0"
  bool read_pattern() {
    for (const char joint : {'-', '/', '+', ' '}) {
      Doses doses;
      std::size_t at = at_;
      do {
        const bool in_brackets = joint == '-' && word(at).is('(');  // "1-(1)-1": on demand
        if (in_brackets) ++at;
        const bool is_cross = joint == '-' && means(at) == Means::times;
        if (means(at) == Means::number || is_cross) {
          doses.push_back({in_brackets ? 0 : is_cross ? 1 : word(at).number});
          ++at;
          if (in_brackets && word(at).is(')')) ++at;
          if (joint != ' ' && means(at) == Means::unit) doses.back().unit = word(at++).number;
          if (joint == '-' && word(at).is('.') && word(at + 1).is('-')) ++at;
        } else if (joint == '-' && word(at).is('-')) {
          doses.emplace_back();
        } else {
          break;
        }
      } while (doses.size() < 4 && (joint == ' ' || (word(at).is(joint) && ++at)));
      const bool is_strength = joint != '-' && std::ranges::all_of(doses, [](auto& dose) { return dose.number >= 10; });
      if (doses.size() < 3 || is_strength) continue;

      Part& part = said();
      const bool is_second = std::exchange(part.has_pattern, true);
      if (is_second) part.is_known = false;                                                   // "1-0-0 So 0-1-0"
      part.leaves_out |= joint == '-' && word(at).is('-') && means(at + 1) == Means::number;  // more than a day has
      if (!is_second) part.slots = {};
      PerSlot<bool> slots{};
      for (std::size_t slot = 0; slot < doses.size(); ++slot) {
        if (doses[slot].number == 0) continue;
        slots[slot] = true;
        if (doses[slot].unit == 0) doses[slot].unit = means(at) == Means::unit ? word(at).number : marked;
        part.doses.push_back(doses[slot]);
      }
      // "1-0-1 1-0-0" and "1-0-0 danach 0-0-1", but not "14 IE 1-0-0 10 IE 0-0-1"
      part.leaves_out |= is_second && part.slots != slots &&
                         (medication_timing::share_a_slot(part.slots, slots) ||
                          !are_amounts_between(behind_pattern_, at_) || is_odd_dash_between(first_, at));
      for (std::size_t slot = 0; slot < slots.size(); ++slot) part.slots[slot] |= slots[slot];
      behind_pattern_ = at;
      at_ = at;
      return true;
    }
    return false;
  }

  // And not a bracket around only one of two patterns: "0-0-1 (1-0-0)" was changed.
  bool are_amounts_between(std::size_t first, std::size_t last) const {
    const auto is_part_of_amount = [](const Word& one) {
      return one.means == Means::number || one.means == Means::unit ||
             std::string_view(".:=()").find(one.typed) != std::string::npos;
    };
    return word(first).is(')') == word(last - 1).is('(') &&
           std::all_of(words_.begin() + first, words_.begin() + last, is_part_of_amount);
  }
  // "1-0-0 - 10 IE 0-0-1" reads like a pattern of four doses.
  bool is_odd_dash_between(std::size_t first, std::size_t last) const {
    bool is_close = false, is_apart = false;
    for (; first < last; ++first)
      if (word(first).is('-')) (word(first).typed.data() == word(first - 1).end() ? is_close : is_apart) = true;
    return is_close && is_apart;
  }

  // "2 Tabletten", "1-2 Tbl.", "3x", "10 Tage", "14-tägig", "1x/7 Tage"
  void read_number() {
    const double number = word(at_).number;
    const bool is_dose = beyond_ != at_;
    const Word before = word(word(at_ - 1).is(':') || word(at_ - 1).is('=') ? at_ - 2 : at_ - 1);
    const bool is_none = number == 0 && behind_numbers(at_) == at_ + 1;  // and not "0-1"
    const bool is_each = is_word(at_ - 1, "je");                         // "je 3 Tage", and then another dose
    const Word& per = word(word(at_ - 2).is('.') ? at_ - 3 : at_ - 2);
    const bool is_per = (per.means == Means::times || (per.means == Means::unit && per.number == patch)) &&
                        (word(at_ - 1).is('/') || word(at_ - 1).typed == "in");
    at_ = behind_numbers(at_);
    const Word& what = word(at_);
    const std::size_t behind_unit = behind_small_words(what.means == Means::unit ? at_ + 1 : at_);
    has_span_ |= is_any(at_, Means::days, Means::hours);
    part_.leaves_out |= (is_each && what.means == Means::days) ||
                        (!is_per && what.means == Means::hours && what.number == 0 && number > 24);  // "72 h"
    const bool is_rhythm = (what.means == Means::rhythm && (number == 14 || is_word(at_, "tägig"))) ||
                           ((what.has_dash || is_per) && is_any(at_, Means::rhythm, Means::days));
    const bool is_a_day = what.is('/') && means(at_ + 1) == Means::days;  // "3/Tag"
    if ((what.means == Means::times || is_a_day) && is_dose)
      said().count = std::max({said().count, 1, static_cast<int>(number)});
    else if (what.means == Means::hours && (what.number == 1 || is_per))  // "8-stündlich", "1 Pflaster/72 h"
      said().a_day = std::max(said().a_day, 24 / std::max(1, static_cast<int>(number))), comes_every(number / 24);
    else if (is_rhythm)
      comes_every(number * what.number);
    else if (is_none && before.means == Means::part_of_day)
      said().slots.at(static_cast<std::size_t>(before.number)) = false;  // "mittags 0"
    else if (is_none && means(behind_unit) == Means::part_of_day)
      at_ = behind_unit + 1;  // "0 Tbl. mittags"
    else if (is_dose && !is_any(at_, Means::days, Means::hours, Means::minutes))
      said().doses.push_back({number, is_any(at_, Means::unit, Means::device) ? what.number : 0});
    if (is_rhythm || is_any(at_, Means::times, Means::days, Means::hours, Means::minutes, Means::unit, Means::device))
      ++at_;
    is_behind_part_of_day_ = false;
  }

  // "Mo-Fr" names all between, "Mo-Mi-Fr" and "Mo, Do" do not.
  void read_weekdays() {
    Part& part = said();
    bool was_range = false;
    for (std::size_t day = 0;; at_ = day) {
      part.weekdays.set(static_cast<std::size_t>(word(at_).number));
      part.has_clear_days |= word(at_).typed.size() > 2;
      const std::size_t joint = word(at_ + 1).is('.') ? at_ + 2 : at_ + 1;
      day = joint + 1;
      const bool is_range = word(joint).is('-') || means(joint) == Means::from_to;
      if (means(day) != Means::weekday || !(is_range || is_any(joint, Means::sign, Means::joint))) break;
      const bool goes_on = word(day + 1).is('-') && means(day + 2) == Means::weekday;
      if (is_range && !was_range && !goes_on)
        for (double next = word(at_).number; next != word(day).number; next = next < 6 ? next + 1 : 0)
          part.weekdays.set(static_cast<std::size_t>(next));
      was_range = is_range;
    }
    ++at_;
  }

  const std::vector<Word> words_;
  const int field_;
  std::vector<Part>& parts_;
  std::size_t at_ = 0, first_ = 0;
  std::size_t beyond_ = static_cast<std::size_t>(-1);  // where a number is no dose, as in "über 180"
  std::optional<std::size_t> list_;                    // where "jeden 1. und 3. Montag" begins
  bool stands_apart_ = false;                          // in brackets
  bool all_on_demand_ = false, in_remark_ = false;     // up to the end of the text

  Part part_;
  Part taken_away_;  // behind "nicht"
  // In this part
  std::set<Means> heard_;
  bool is_behind_part_of_day_ = false;
  bool is_negated_ = false;  // as behind "nicht" and "max."
  bool has_span_ = false;    // "5 Tage"
  bool has_sum_ = false;     // "4 IE + 6 IE"
  std::size_t behind_pattern_ = 0;
};

}  // namespace

bool differ(const Doses& some, const Doses& others, bool in_one_field) {
  for (const Dose& one : some)
    for (const Dose& other : others) {
      const bool is_bare = one.unit == 0 || other.unit == 0, are_pieces = one.unit + other.unit == 1;
      const bool is_same = one.unit == other.unit && (one.unit != 0 || in_one_field);
      if (one.number != other.number && (is_same || (is_bare && (in_one_field || are_pieces)))) return true;
    }
  return false;
}

bool Part::names_slots() const { return std::ranges::count(slots, true) > 0 || !times_of_day.empty(); }

void read(std::string_view text, std::string_view name, int field, std::vector<Part>& parts) {
  Reader(text, name, field, parts);
}

}  // namespace business::plan_parts
