#pragma once

#include <gtkmm.h>

#include "models/medication.h"

namespace ui::medication {

// Edits the entry; one without an id is a new one for its patient.
void show_medication_dialog(Gtk::Widget& owner, const models::medication::Medication& medication,
                            sigc::slot<void()> on_saved);

}  // namespace ui::medication
