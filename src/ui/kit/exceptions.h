#pragma once

#include <utility>

#include <glibmm/exceptionhandler.h>

// None is expected to escape a handler. It would end the program, and every open form with it.
namespace ui::exceptions {

// From now on, such an exception is shown as a message, and the program goes on. Only one at a time, and once where it
// comes again and again.
void show_escaped();

// gtkmm catches what escapes its own handlers, but for those of a changed property. Here is the same for them, and for
// handlers that only GTK knows of.
template <class Work>
void watch_over(Work&& work) {
  try {
    std::forward<Work>(work)();
  } catch (...) {
    Glib::exception_handlers_invoke();
  }
}

}  // namespace ui::exceptions
