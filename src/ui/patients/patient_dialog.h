#pragma once

#include <optional>

#include <gtkmm.h>

#include "models/patient.h"
#include "ui/windows.h"

namespace ui::patients {

// Opens the form with a patient's master data, or an empty one for a new patient.
windows::FormWindow& show_patient_dialog(Gtk::Window* parent, const std::optional<models::patient::Patient>& patient);

}  // namespace ui::patients
