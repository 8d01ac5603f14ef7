#pragma once

#include <chrono>

#include <gtkmm.h>

namespace ui::medication_check {

// Tells the desktop which medicines have become due. It returns at once: the plans are read on a worker.
void check_and_notify(Gtk::Window& window);

// The same after every pause, for as long as the window is open.
void start(Gtk::Window& window, std::chrono::milliseconds pause = std::chrono::seconds(60));

}  // namespace ui::medication_check
