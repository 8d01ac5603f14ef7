#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "base/dates.h"
#include "models/medication.h"

// Which medicines are due, and which of them have been announced.
namespace business::medication_reminder {

struct DueMedication {
  std::string patient_name;
  std::string medication_name;
  std::string dosage;
  std::string time_label;
  std::int64_t patient_id = 0;
  std::int64_t medication_id = 0;
  std::optional<base::dates::Time> scheduled_time;
};

// What a desktop shows. A later notice replaces an earlier one with the same id.
struct Notice {
  std::string id;
  std::string title;
  std::string body;
};

// The quarter of an hour ("08:15") or the slot ("Morgens") for which the medicine is due at that time, if it is.
std::optional<std::string> due_label(const models::medication::Medication& medication, base::dates::DateTime now);

// From all plans, by the patients' last names; it may run on a worker. What cannot be read goes to standard error.
std::vector<DueMedication> find_due(base::dates::DateTime now);

// Sees to it that a medicine is announced once a day and slot, however often it is found due.
class ReminderEngine {
 public:
  // Nothing for one that had its notice already.
  std::optional<Notice> announce(const DueMedication& due, base::dates::Date day);

 private:
  base::dates::Date day_{};
  std::set<std::tuple<std::int64_t, std::int64_t, std::string>> sent_;
};

}  // namespace business::medication_reminder
