#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/dates.h"
#include "base/result.h"
#include "models/medication.h"

// Which medicines are due, and which of them have been announced.
namespace business::medication_reminder {

// What a desktop shows. A later notice replaces an earlier one with the same id.
struct Notice {
  std::string id;
  std::string title;
  std::string body;

  bool operator==(const Notice&) const = default;
};

struct Dose {
  base::dates::Date day;
  std::int64_t medication_id = 0;
  std::size_t slot = 0;

  std::strong_ordering operator<=>(const Dose&) const = default;
};
using Doses = std::set<Dose>;

// A dose that nobody has given yet.
struct OpenDose {
  Dose dose;
  std::string plan;  // another one once the medicine's entry was saved, or its notice says something else of it
  Notice notice;     // which also tells when the medicine was last given
  std::string log_line;

  bool is_as_announced(const OpenDose& shown) const { return dose == shown.dose && plan == shown.plan; }
};

// The doses that a medicine's plan has for that time, the latest last. Those `announced` stay due when their time is
// over.
std::vector<Dose> due_doses(const models::medication::Medication& medication, base::dates::DateTime now,
                            const Doses& announced = {});

// The due doses of all plans that have not been given, by the patients' last names; it may run on a worker. A medicine
// that cannot be read goes to standard error. A database that cannot be read is an error: it says of no dose that it
// was given.
base::Result<std::vector<OpenDose>> find_due(base::dates::DateTime now, const Doses& announced = {});

// Sees to it that a dose is announced once, however often it is found due, and that its notice goes when the dose was
// given or its medicine saved. What is still open then is announced anew, with the new words.
class ReminderEngine {
 public:
  // What had been announced by an earlier one is announced anew while it is open, though its time may be over.
  explicit ReminderEngine(Doses announced_before = {}) : announced_before_(std::move(announced_before)) {}

  // Whose notices stand on the desktop, or are to stand there again.
  Doses announced() const;
  // The ids of the notices that no longer hold, given all that is due.
  std::vector<std::string> withdraw(const std::vector<OpenDose>& due);
  // Nothing for one that had its notice already.
  std::optional<Notice> announce(const OpenDose& due);

 private:
  std::map<std::int64_t, OpenDose> shown_;  // by their medicine, whose later notice replaces the earlier one
  Doses sent_, announced_before_;
};

}  // namespace business::medication_reminder
