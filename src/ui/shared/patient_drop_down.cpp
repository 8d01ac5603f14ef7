#include "ui/shared/patient_drop_down.h"

#include <algorithm>

#include "ui/kit/combo_box_compat.h"

namespace ui::patient_drop_down {

PatientDropDown::PatientDropDown(const app_state::AppState& state)
    : Gtk::DropDown(std::vector<Glib::ustring>()), state_(state) {
  combo_box_compat::keep_narrow(*this);
  property_selected().signal_changed().connect(sigc::mem_fun(*this, &PatientDropDown::notice_selection));
  refill();
}

void PatientDropDown::refill() {
  auto patients =
      state_.with_db_conn([](SQLite::Database& connection) { return db::load_patients_simple(connection); });
  refilling_ = true;
  // A list that loses its rows while it closes does not take the keyboard when it opens again. Choosing a patient
  // refills the page, so only a change may cost the rows.
  if (patients != patients_) {
    std::vector<Glib::ustring> names;
    for (const auto& patient : patients) names.push_back(patient.first_name + " " + patient.last_name);
    patients_ = std::move(patients);
    const auto texts = std::dynamic_pointer_cast<Gtk::StringList>(get_model());
    texts->splice(0, texts->get_n_items(), names);
  }
  select(known_);
  select(state_.get_current_patient_id());
  known_ = patient();
  refilling_ = false;
}

std::optional<std::int64_t> PatientDropDown::patient() const {
  return get_selected() < patients_.size() ? std::optional(patients_[get_selected()].id) : std::nullopt;
}

void PatientDropDown::select(std::optional<std::int64_t> patient) {
  const auto found =
      std::find_if(patients_.begin(), patients_.end(), [&](const auto& known) { return known.id == patient; });
  if (found != patients_.end()) set_selected(static_cast<guint>(found - patients_.begin()));
}

void PatientDropDown::notice_selection() {
  // GTK may tell of a refill only after it, when the selection is the known one again.
  if (refilling_ || patient() == known_) return;
  known_ = patient();
  chosen_.emit();
}

}  // namespace ui::patient_drop_down
