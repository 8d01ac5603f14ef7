#pragma once

#include <gtkmm.h>

// GTK gives new widgets their places with its next picture. Until then a key would lead anywhere among them, and people
// type faster than that.
namespace ui::early_layout {

// Gives everything in the window or popover its place now.
void lay_out(GtkWidget* window_or_popover);

// For what a layout brings about, and what must not happen within it: right after it, and before the next key.
void once_laid_out(sigc::slot<void()> work);

}  // namespace ui::early_layout
