#include "ui/shell/medication_check.h"

#include <memory>

#include <fmt/format.h>

#include "business/care/medication_reminder.h"
#include "ui/kit/latest.h"
#include "ui/shell/desktop_notice.h"

namespace ui::medication_check {
namespace {

using namespace business::medication_reminder;
using Due = std::vector<OpenDose>;

class Check : public sigc::trackable {
 public:
  explicit Check(Gtk::ApplicationWindow& window) : window_(window), app_(window.get_application()) {}

  // It returns at once: the plans are read on a worker.
  bool look() {
    if (!app_) return false;  // a screen reader may hold on to a window that was closed, and so to this
    // What is announced while it reads, it would take for withdrawn. The rest is due again when it has read.
    due_.clear();
    latest_.run(
        window_, [announced = engine_.announced()]() { return find_due(base::dates::now(), announced); },
        [this](base::Result<Due> due) {
          if (due && app_) take(std::move(*due));
        });
    return true;
  }

  void close() {
    left_open_ = engine_.announced();
    withdraw_all_but({});
    app_.reset();
  }

 private:
  void take(Due due) {
    withdraw_all_but(due);
    due_ = std::move(due);
    next_ = sent_ = 0;
    sending_.disconnect();
    sending_ = Glib::signal_timeout().connect(sigc::mem_fun(*this, &Check::send_some), 25);
  }

  void withdraw_all_but(const Due& due) {
    for (const std::string& id : engine_.withdraw(due))
      if (app_) app_->withdraw_notification(id);
  }

  // When a slot begins, thousands are due at once. They leave a few at a time, or the desktop's answers to all of them
  // would come back in one piece and hold the window.
  bool send_some() {
    const std::size_t looked_far_enough = next_ + 1000, enough = sent_ + 25;
    for (; app_ && next_ < due_.size(); ++next_) {
      if (sent_ == enough || next_ == looked_far_enough) return true;
      const auto notice = engine_.announce(due_[next_]);
      // Of two that come at once with the same id, some desktops would keep the first for ever.
      const bool is_replaced = next_ + 1 < due_.size() && due_[next_ + 1].notice.id == due_[next_].notice.id;
      if (notice && !is_replaced) {
        const auto notification = desktop_notice::create(notice->title, notice->body);
        notification->set_priority(Gio::Notification::Priority::HIGH);
        app_->send_notification(notice->id, notification);
        ++sent_;
      }
    }
    if (sent_ > 0) fmt::print(stderr, "[MedReminder] {} neue Benachrichtigung(en) gesendet\n", sent_);
    return false;
  }

  Gtk::ApplicationWindow& window_;
  Glib::RefPtr<Gtk::Application> app_;  // until the window closes
  static inline Doses left_open_;       // by whoever logged out, for the next shift
  ReminderEngine engine_{left_open_};
  background::Latest latest_;
  Due due_;
  std::size_t next_ = 0, sent_ = 0;
  sigc::connection sending_;
};

}  // namespace

void start(Gtk::ApplicationWindow& window, std::chrono::milliseconds pause) {
  const auto check = std::make_shared<Check>(window);
  window.add_action("check-medication", [&check = *check] { check.look(); });
  Glib::signal_timeout().connect(sigc::mem_fun(*check, &Check::look), static_cast<unsigned>(pause.count()));
  window.signal_hide().connect([check] { check->close(); });  // which also keeps it for as long as the window
}

}  // namespace ui::medication_check
