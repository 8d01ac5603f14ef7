#include "ui/shell/medication_check.h"

#include <fmt/format.h>

#include "business/care/medication_reminder.h"
#include "ui/kit/background.h"

namespace ui::medication_check {
namespace {

using namespace business::medication_reminder;
using Due = std::vector<DueMedication>;

// It outlives the windows, so that logging in again announces nothing twice.
ReminderEngine engine;

void send(Gtk::Application& app, const Notice& notice) {
  const auto notification = Gio::Notification::create(notice.title);
  notification->set_body(notice.body);
  notification->set_priority(Gio::Notification::Priority::HIGH);
  app.send_notification(notice.id, notification);
}

// When a slot begins, thousands are due at once. They leave a few at a time, or the desktop's answers to all of them
// would come back in one piece and hold the window.
void notify(Gtk::Window& window, Due due, base::dates::Date day) {
  const auto all = std::make_shared<const Due>(std::move(due));  // a slot is copied on its way into the main loop
  const auto some = [&window, all, day, next = 0u, sent = 0]() mutable {
    const auto app = window.get_application();
    if (!app) return false;
    const unsigned looked_far_enough = next + 1000;
    for (const int enough = sent + 25; next < all->size(); ++next) {
      if (sent == enough || next == looked_far_enough) return true;
      if (const auto notice = engine.announce((*all)[next], day)) {
        send(*app, *notice);
        ++sent;
      }
    }
    if (sent > 0) fmt::print(stderr, "[MedReminder] {} neue Benachrichtigung(en) gesendet\n", sent);
    return false;
  };
  Glib::signal_timeout().connect(sigc::track_object(some, window), 25);
}

}  // namespace

void check_and_notify(Gtk::Window& window) {
  const auto now = base::dates::now();
  background::run(
      window, [now]() -> base::Result<Due> { return find_due(now); },
      [&window, now](base::Result<Due> due) {
        if (due) notify(window, std::move(*due), base::dates::day_of(now));
      });
}

void start(Gtk::Window& window, std::chrono::milliseconds pause) {
  const auto check = [&window] {
    check_and_notify(window);
    return true;
  };
  Glib::signal_timeout().connect(sigc::track_object(check, window), static_cast<unsigned>(pause.count()));
}

}  // namespace ui::medication_check
