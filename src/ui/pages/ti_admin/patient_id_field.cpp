#include "db/patient_db.h"
#include "ui/kit/keyboard.h"
#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {

PatientIdField& PatientIdField::on_other_patient(Unknown unknown, sigc::slot<void(bool emptied)> forget) {
  unknown_ = unknown;
  forget_ = std::move(forget);
  const auto keyboard = Gtk::EventControllerFocus::create();
  // Whoever looks the number up in another program goes on typing it.
  keyboard->signal_leave().connect([this] {
    if (!keyboard::is_in(*this)) settle();
  });
  add_controller(keyboard);
  return *this;
}

void PatientIdField::settle() {
  const std::string number = trimmed();
  if (number.empty()) {
    emptied_ = true;
    return;
  }
  const auto stored = db::with_store(&db::patient_db::PatientDb::by_number, number).value_or(std::nullopt);
  if (!stored && unknown_ == Unknown::slip) return;
  const std::string now = stored ? std::to_string(stored->id) : number;
  const std::string before = std::exchange(patient_, now);
  const bool emptied = std::exchange(emptied_, false);
  if (!before.empty() && before != now) forget_(emptied);
}

}  // namespace ui::ti_admin
