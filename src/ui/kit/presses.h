#pragma once

#include <functional>

#include <gtkmm.h>

// What people mean by their presses. Many double-click everything, and hold Enter for a moment. GTK would take that for
// several presses: of the same button, or of whatever has come to lie in its place.
namespace ui::presses {

// From now on, in this window: of a double click on a button, only the first press does something, and of a key held
// down, only the first stroke. A menu that it opens stays open. Shortly after an Enter or Space, another works only a
// button to which a person moved the keyboard. A key works a button when it goes down, and is heard of only once all
// that is new has its place, however soon it comes. One that was meant for a field works none (stray_keys.h).
void watch(GtkWindow* window);

// For a button that turns pages or counts: there, every press is meant. A "+" or "−" and GTK's own are known.
Gtk::Button& counting(Gtk::Button& button);

// For the button to which an Enter has led through the fields before it: the next one is meant for it, however soon.
void lead_to(Gtk::Widget& button);

bool is_button(GtkWidget* widget);  // for a person
bool is_on_button(Gtk::Widget& widget, double x, double y);

// So long after something has changed, a click may still be meant for what was there before: 0.7 seconds.
inline constexpr gint64 on_its_way = 7 * G_USEC_PER_SEC / 10;

// Keeps a click from the widget and from all that is in it where it is meant for what was there before.
void hold_back(Gtk::Widget& widget, std::function<bool(GdkEvent* click)> is_late);

// Whether what is being done now comes of a press, not of a timer or a finished job.
bool led_here();

// At once where it comes of a press. What opens by itself, such as a finished job's message, waits until nobody has
// typed for a second: it takes the keyboard, and the next blank would be its answer.
void when_nobody_types(sigc::slot<void()> work);

}  // namespace ui::presses
