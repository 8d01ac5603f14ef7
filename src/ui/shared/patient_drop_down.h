#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "app_state.h"
#include "db/patient_db.h"
#include "models/person.h"
#include "ui/kit/fields.h"

namespace ui::patient_drop_down {

// Names that always have their number: "Klein Eva (ID: 7)" and "Eva Klein (#7)".
std::string with_id(const db::patient_db::PatientName& patient);
std::string with_number(const db::patient_db::PatientName& patient);

struct Options {
  // The first entry, and chosen until somebody is: whoever leads the alphabet must not get what was meant for another.
  std::string nobody = "-- Bitte wählen --";
  // The number is added where two names read alike.
  std::function<std::string(const db::patient_db::PatientName&)> name = models::person::full_name;
};

// A drop-down of all patients. It is empty until it is refilled.
class PatientDropDown : public kit::Choice<std::optional<std::int64_t>> {
 public:
  explicit PatientDropDown(Options options = {}) : options_(std::move(options)) {}

  // Reads the patients again and keeps the selection. Where they cannot be read, it says so in place of their names.
  base::Result<> refill() { return refill(patient()); }
  // The same, and the selection turns to that patient, or to the global one, if there is one. Whoever has been deleted
  // becomes nobody, and not the first in the list.
  base::Result<> refill(std::optional<std::int64_t> wanted);
  base::Result<> refill(const app_state::AppState& state);
  // Whom somebody chooses here becomes the global patient, and the page is refilled.
  PatientDropDown& steer(const app_state::AppState& state);

  std::optional<std::int64_t> patient() const { return chosen().value_or(std::nullopt); }
  // The chosen entry as it reads.
  std::string shown() const { return get_selected() < texts().size() ? texts()[get_selected()] : ""; }
  // The patient, or why there is none: the list could not be read, or else this sentence.
  base::Result<std::int64_t> value(const std::string& none = "Bitte wählen Sie zuerst einen Patienten aus.") const;

 private:
  Options options_;
  base::Result<> read_;
};

}  // namespace ui::patient_drop_down
