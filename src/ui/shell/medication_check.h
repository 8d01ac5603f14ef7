#pragma once

#include <chrono>

#include <gtkmm.h>

namespace ui::medication_check {

// After every pause, and whenever its action "win.check-medication" asks for it, the window tells the desktop which
// medicines have become due, and takes back what was given or changed. Its notices go when it closes.
void start(Gtk::ApplicationWindow& window, std::chrono::milliseconds pause = std::chrono::seconds(60));

}  // namespace ui::medication_check
