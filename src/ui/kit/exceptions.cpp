#include "ui/kit/exceptions.h"

#include <algorithm>
#include <map>
#include <string>

#include <fmt/format.h>

#include "ui/kit/windows.h"

namespace ui::exceptions {
namespace {

std::string words_of_current() {
  try {
    throw;
  } catch (const std::exception& thrown) {
    return thrown.what();
  } catch (...) {
    return "unbekannter Fehler";
  }
}

// As from a timer or a drawing. The next message would open before anybody could do something about it.
bool keeps_coming(const std::string& words) {
  static std::map<std::string, gint64> last;
  const gint64 now = g_get_monotonic_time();
  return now - std::exchange(last[words], now) < G_USEC_PER_SEC;
}

bool message_is_open = false;  // or is being made, when the next one may come of it

// Where the start or a login came to no window, the program would run on unseen.
void end_unseen() {
  const auto windows = Gtk::Window::list_toplevels();
  if (std::ranges::none_of(windows, [](const Gtk::Window* window) { return window->get_visible(); }))
    Gio::Application::get_default()->quit();
}

void note_closed() {
  message_is_open = false;
  Glib::signal_idle().connect_once(&end_unseen);  // it may have gone with all windows, before those of the next login
}

void show(const std::string& words) {
  if (keeps_coming(words)) return;
  fmt::print(stderr, "[Kestrowandelin] Ausnahme in einem Handler: {}\n", words);
  if (std::exchange(message_is_open, true)) return;
  const auto app = std::dynamic_pointer_cast<Gtk::Application>(Gio::Application::get_default());
  windows::show_message(
      app ? app->get_active_window() : nullptr, "Das Programm hat etwas nicht zu Ende gebracht.",
      fmt::format("Es meldet: {}\n\nWas Sie zuletzt getan haben, ist vielleicht nicht gespeichert. Sehen Sie nach, und "
                  "starten Sie danach das Programm neu: Sonst können Erinnerungen ausbleiben.",
                  words),
      "OK", &note_closed);
}

}  // namespace

void show_escaped() {
  Glib::add_exception_handler([] {
    try {
      show(words_of_current());
    } catch (...) {
      message_is_open = false;
      std::fputs("[Kestrowandelin] Eine Ausnahme ließ sich nicht anzeigen.\n", stderr);
    }
  });
}

}  // namespace ui::exceptions
