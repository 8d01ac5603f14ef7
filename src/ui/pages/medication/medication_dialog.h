#pragma once

#include <gtkmm.h>

#include "business/care/medication_timing.h"
#include "ui/look/markup.h"

namespace ui::medication {

// In one line, with what was not heeded as a warning.
markup::Text text_of(const business::medication_timing::Understood& understood);

// Edits the entry; one without an id is a new one for its patient.
void show_medication_dialog(Gtk::Widget& owner, const models::medication::Medication& medication,
                            sigc::slot<void()> on_saved);

}  // namespace ui::medication
