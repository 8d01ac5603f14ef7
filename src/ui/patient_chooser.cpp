#include "ui/patient_chooser.h"

namespace ui::patient_chooser {

void attach(Gtk::Button&, const app_state::AppState&) {}

}  // namespace ui::patient_chooser
