#pragma once

#include <cstdint>
#include <optional>

#include <gtkmm.h>

#include "models/patient.h"

namespace ui::patients {

// Opens the form with a patient's master data, or an empty one for a new patient. `stored` is told whom it stored.
void show_patient_dialog(Gtk::Widget* owner, const std::optional<models::patient::Patient>& patient,
                         const sigc::slot<void(std::int64_t)>& stored);

}  // namespace ui::patients
