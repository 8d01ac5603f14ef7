#include "ui/shared/patient_drop_down.h"

#include <algorithm>

#include <fmt/format.h>

#include "db/with_store.h"

using db::patient_db::PatientDb;

namespace ui::patient_drop_down {

std::string with_id(const db::patient_db::PatientName& patient) {
  return fmt::format("{} {} (ID: {})", patient.last_name, patient.first_name, patient.id);
}

std::string with_number(const db::patient_db::PatientName& patient) {
  return fmt::format("{} {} (#{})", patient.first_name, patient.last_name, patient.id);
}

base::Result<> PatientDropDown::refill(std::optional<std::int64_t> wanted) {
  const auto patients = db::with_store(&PatientDb::names, "");
  if (!patients) {
    offer({{std::nullopt, "Patienten nicht lesbar"}});
    return read_ = base::fail("Patienten nicht lesbar: " + patients.error().text);
  }
  const bool gone = wanted && !std::ranges::count(*patients, *wanted, &db::patient_db::PatientName::id);
  kit::Choices<std::optional<std::int64_t>> choices{{std::nullopt, options_.nobody}};
  const models::person::Namesakes namesakes(*patients, options_.name);
  for (const auto& patient : *patients)
    choices.emplace_back(patient.id, namesakes.told_apart(options_.name(patient), patient.id));
  offer(std::move(choices));
  if (wanted) select(gone ? std::nullopt : wanted);
  return read_ = {};
}

base::Result<> PatientDropDown::refill(const app_state::AppState& state) {
  const auto global = state.get_current_patient_id();
  return refill(global ? global : patient());
}

PatientDropDown& PatientDropDown::steer(const app_state::AppState& state) {
  on_change([this, state] { state.set_current_patient_id(patient().value_or(0)); });
  return *this;
}

base::Result<std::int64_t> PatientDropDown::value(const std::string& none) const {
  if (!read_) return tl::unexpected(read_.error());
  if (!patient()) return base::fail(none);
  return *patient();
}

}  // namespace ui::patient_drop_down
