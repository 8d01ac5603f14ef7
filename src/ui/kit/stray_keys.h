#pragma once

#include <gtkmm.h>

// Whoever copies entries from paper does not see that one was refused, and types the next one onto buttons.
namespace ui::stray_keys {

// For each key that goes down, and the widget that has the keyboard, or the window where none has. Letters that no
// field takes ring the bell. So does the next Enter or Space there, which must press nothing, and after it each that
// comes within half a second of another key, as where a Tab has just led to a button: of these, it returns true.
// Whoever looks where that Tab led takes longer.
bool keep_back(GdkEvent* key, bool is_enter_or_space, GtkWidget* focus);

void forget();  // what was typed before, at a click: nobody does that without looking

}  // namespace ui::stray_keys
