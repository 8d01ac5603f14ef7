#include "business/care/timing_text.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "base/text.h"
#include "business/care/plan_parts.h"
#include "business/care/plan_words.h"

namespace business::timing_text {
namespace {

using medication_timing::nearest_slot, medication_timing::share_a_slot;
using plan_parts::differ, plan_parts::Part;

bool any(const PerSlot<bool>& slots) { return std::ranges::count(slots, true) > 0; }
void add(const PerSlot<bool>& others, PerSlot<bool>& slots) {
  for (std::size_t slot = 0; slot < slots.size(); ++slot) slots[slot] |= others[slot];
}

// What is taken on demand is not due: its own dose, or else the one before it in that field, or else all.
bool take_out_on_demand(std::vector<Part>& parts) {
  std::vector<Part> due;
  bool is_for_another = false, is_for_all = false;
  for (const Part& part : parts) {
    if (!part.is_on_demand) {
      due.push_back(part);
    } else if (!part.has_dose()) {
      const auto before = std::ranges::find_if(due.rbegin(), due.rend(), &Part::has_dose);
      is_for_another = before != due.rend() && before->field == part.field;
      if (is_for_another) due.erase(std::next(before).base());
      is_for_all |= !is_for_another;
    }
  }
  is_for_all |= is_for_another && std::ranges::all_of(due, &plan_parts::Doses::empty, &Part::doses);
  const bool is_any = due.size() < parts.size();
  if (is_for_all) std::erase_if(due, [](const Part& one) { return one.is_known || !one.says_how_often(); });
  parts = std::move(due);
  return is_any;
}

// "8 Uhr, sonntags 10 Uhr" and "morgens, sonntags 10 Uhr" are two, "sonntags 7 Uhr, vor dem Frühstück" is one.
bool have_two_times(const Part& one, const Part& other) {
  if (!one.names_slots() || !other.names_slots()) return false;
  if (one.times_of_day.empty() != other.times_of_day.empty()) return &one < &other;
  return one.slots != other.slots || one.times_of_day != other.times_of_day;
}

PerSlot<bool> slots_of(const Part& part) {
  PerSlot<bool> slots = part.slots;
  for (const auto time : part.times_of_day) slots[nearest_slot(time, {true, true, true, true})] = true;
  return slots;
}

// Whether it has a dose besides the other part's, which then is for some days only, while the medicine is for all.
bool is_besides(const Part& one, const Part& other) {
  const bool in_one_field = one.field == other.field;
  const bool are_two = (!one.doses.empty() && !other.doses.empty()) || have_two_times(one, other);
  // "1-0-0" and "Sa/So ½", but "½ Tbl." and "1-0-0 montags" are one.
  const auto is_fraction = [](const plan_parts::Dose& dose) { return dose.number < 1; };
  const bool has_fraction =
      one.has_pattern && !other.has_pattern && !one.doses.empty() && !other.doses.empty() &&
      one.doses.front().number != other.doses.front().number &&
      (std::ranges::any_of(one.doses, is_fraction) || std::ranges::any_of(other.doses, is_fraction));
  return &one != &other && one.weekdays.none() &&
         (has_fraction || (one.is_for_other_days && in_one_field && other.weekdays.any()) ||
          (other.is_more && one.says_how_often()) ||
          (in_one_field && are_two && one.says_how_often() && one.every < 2) ||
          differ(one.doses, other.doses, in_one_field));
}

class Plan {
 public:
  Plan(std::vector<Part> parts, bool has_fixed_time) : parts_(std::move(parts)) {
    keep_what_is_regular();
    has_on_demand_ = take_out_on_demand(parts_);
    has_pattern_ = std::ranges::any_of(parts_, &Part::has_pattern);
    read_days();
    name_slots();
    if (!has_pattern_) add_unnamed();
    reading.on_demand = has_on_demand_ && !any(reading.slots);
    reading.leaves_time_open |= !has_pattern_ && !any(reading.slots);
    const auto says_how_many = [](const Part& one) {
      return one.count > 0 || one.a_day > 0 || (one.is_known && (one.has_days() || one.is_daily));
    };
    // A fixed time is that of one dose, but beside "nach Schema" there may be others.
    const bool may_have_others = !has_fixed_time || !std::ranges::all_of(parts_, &Part::is_known);
    reading.allows_more =
        has_on_demand_ || (reading.leaves_time_open && may_have_others && std::ranges::none_of(parts_, says_how_many));
    for (const Part& part : parts_)
      if (!part.otherwise.empty() && !is_for_all_days())  // "Mo, Mi, Fr" and, in another field, "sonst ½ Tbl."
        reading.not_heeded.emplace_back(part.otherwise);
      else if (!is_heeded(part))
        reading.not_heeded.emplace_back(part.typed);
  }

  Reading reading;

 private:
  // "1-0-1" and "bei Schmerzen" may be two tablets a day.
  void keep_what_is_regular() {
    const auto is_regular = [](const Part& one) {
      return (one.has_pattern || one.has_days()) && (!one.is_on_demand || one.is_complaint);
    };
    if (std::ranges::none_of(parts_, is_regular)) return;
    for (Part& part : parts_)
      if (part.is_complaint && (is_regular(part) || !part.has_dose()))
        part.is_on_demand = false, part.leaves_out = true;
  }

  bool is_for_all_days() const { return reading.weekdays.all() && reading.every == 1; }

  bool is_heeded(const Part& part) const {
    if (part.leaves_out || (!part.is_known && part.has_days())) return false;
    if (part.leaves_days_open && is_for_all_days()) return false;
    if (part.has_limit && reading.leaves_time_open && any(reading.slots)) return false;  // which may be on demand
    if (is_a_guess_ && part.field > 0 && (!part.is_known || part.has_meal) && !part.typed.empty())
      return false;  // "1x wöchentich", "mitags", "vor dem Essen"
    if (std::max({part.a_day, part.count, static_cast<int>(part.times_of_day.size())}) > std::ssize(reading.slots))
      return false;  // "5x täglich"
    if (part.weekdays.any() && part.names_slots() && slots_of(part) != reading.slots)
      return false;                                                      // "Mo morgens, Do abends"
    if (has_pattern_ && part.has_span && says_more(part)) return false;  // "1-0-0, ab 05.01. 2x täglich"
    const auto takes_over = [&](const Part& one) {
      return one.has_pattern && one.slots != part.slots &&
             (part.has_span || (!part.is_known && share_a_slot(one.slots, part.slots)));
    };
    if (part.has_pattern && part.weekdays.none() && std::ranges::any_of(parts_, takes_over))
      return false;  // "1-0-1 für 21 Tage, danach 1-0-0", but not "1-0-0 in Wasser, 0-0-1 in Saft"
    return !(is_unsure_of_days_ && part.has_days());
  }

  // Than is announced: other parts of the day, or more of them.
  bool says_more(const Part& part) const {
    PerSlot<bool> slots = slots_of(part);
    add(part.named, slots);
    add(reading.slots, slots);
    const int a_day = std::max(part.a_day, part.leaves_days_open ? 0 : part.count);
    return slots != reading.slots || a_day > std::ranges::count(reading.slots, true);
  }

  void read_days() {
    std::bitset<7> weekdays;
    bool is_sure = false, is_besides_daily = false;
    for (Part& part : parts_) {
      is_sure |= part.has_clear_days || part.names_slots() || part.every > 1;
      const auto is_other = [&](const Part& one) { return is_besides(one, part); };
      if (!part.is_known || (part.has_pattern && part.doses.empty())) continue;  // "Di-So 0-0-0"
      if (const auto other = std::ranges::find_if(parts_, is_other); other != parts_.end()) {
        is_besides_daily |= part.weekdays.any();
        part.leaves_days_open |= part.has_days() && (have_two_times(*other, part) || other->field != part.field ||
                                                     (&*other > &part && other->every < 2));
        continue;
      }
      weekdays |= part.weekdays;
      if (part.every > 1) reading.every = reading.every > 1 ? std::min(reading.every, part.every) : part.every;
    }
    if (is_besides_daily) weekdays.reset();  // "1 Tbl." and "Mo-Fr 1, Sa/So ½"
    // Alone, "Mo", "Mi" and "Fr" may be "morgens", "mittags" and "früh". "Montags" and "täglich" cannot both be true.
    const bool may_be_slots =
        weekdays.any() && !is_sure && ((weekdays & ~std::bitset<7>(0b101)).none() || weekdays == 0b10000);
    const bool is_each_day =
        std::ranges::any_of(parts_, [](const Part& one) { return one.is_daily && one.is_known && one.count == 0; });
    if (may_be_slots) reading.slots = {weekdays[0] || weekdays[4], weekdays[2]};
    is_unsure_of_days_ = may_be_slots || (is_each_day && weekdays.count() == 1);
    if (weekdays.any() && !is_unsure_of_days_) reading.weekdays = weekdays;
    // "alle 2 Wochen Sa/So" comes every week, and is quoted.
    if (reading.every > 7 && reading.weekdays.count() > 1 && !reading.weekdays.all()) {
      reading.every = 1;
      for (Part& part : parts_) part.leaves_out |= part.every > 7;
    }
  }

  // Beside a pattern, the others only count with a dose of their own.
  bool counts(const Part& part) const { return !has_pattern_ || !part.doses.empty(); }

  void name_slots() {
    for (const Part& part : parts_)
      if (counts(part)) add(part.slots, reading.slots);
    // A time of day is the nearest part of it that is still free.
    const PerSlot<bool> named = reading.slots;
    std::vector<std::chrono::minutes> known;
    for (Part& part : parts_) {
      if (!counts(part)) continue;
      PerSlot<bool> taken = part.weekdays.any() ? part.slots : reading.slots;
      for (const std::chrono::minutes time : part.times_of_day) {
        const auto is_near = [&](auto other) { return std::chrono::abs(time - other) < std::chrono::hours(2); };
        if (named[nearest_slot(time, {true, true, true, true})] || std::ranges::any_of(known, is_near)) continue;
        known.push_back(time);
        PerSlot<bool> free;
        std::ranges::transform(taken, free.begin(), std::logical_not());
        const std::size_t slot = nearest_slot(time, free);
        taken[slot] = true;
        reading.times[slot] = time;
        part.leaves_out |= !medication_timing::is_near(time, slot);  // the last of "6-10-14-18 Uhr"
      }
      add(taken, reading.slots);
    }
  }

  // "3x täglich", "zu den Mahlzeiten" and a dose without any time add the usual parts of the day.
  void add_unnamed() {
    PerSlot<bool>& slots = reading.slots;
    int a_day = 0, count = 0;
    bool has_meals = false, is_due = false;
    for (const Part& part : parts_) {
      a_day = std::max(a_day, part.a_day);
      count = std::max(count, part.leaves_days_open ? 0 : part.count);
      has_meals |= part.has_meals;
      is_due |= (part.field > 0 || !part.typed.empty()) && (!has_on_demand_ || part.has_dose() || part.has_days());
      const auto has_another = [&](const Part& one) {
        return one.names_slots() && differ(one.doses, part.doses, one.field == part.field);
      };
      if (!part.says_how_often() && !part.has_days() && std::ranges::any_of(parts_, has_another))
        slots[0] = true;  // "10 IE, abends 8 IE"
    }
    if (!any(slots) && is_for_all_days()) a_day = std::max(a_day, count);
    if (a_day == 0 && has_meals && !slots[0] && !slots[1] && !slots[2]) return add({true, true, true, false}, slots);
    is_a_guess_ = is_due && !any(slots) && std::max(a_day, count) < 2 && is_for_all_days() &&
                  std::ranges::none_of(parts_, &Part::is_daily);
    if (is_due) a_day = std::max(a_day, 1);
    if (std::ranges::count(slots, true) >= a_day) return;
    add({true, a_day > 2, a_day > 1, a_day > 3}, slots);
    reading.leaves_time_open = true;
  }

  std::vector<Part> parts_;
  bool has_on_demand_ = false, has_pattern_ = false, is_unsure_of_days_ = false;
  bool is_a_guess_ = false;  // that it is taken daily in the morning
};

}  // namespace

Reading read(const models::medication::Medication& medication) {
  const auto name = plan_words::words_of(medication.name, "");
  const std::string own_name = name.empty() ? "" : base::text::lower(name.front().typed);
  const std::string texts[] = {medication.dosage, medication.timing, medication.frequency.value_or("")};
  std::vector<Part> parts;
  for (int field = 0; field < 3; ++field) plan_parts::read(texts[field], own_name, field, parts);
  return Plan(std::move(parts), medication.scheduled_time.has_value()).reading;
}

}  // namespace business::timing_text
