#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <iterator>
#include <utility>

#include "business/telematics/ti_abstraction.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"

namespace ui::ti_admin {

using business::ti_abstraction::KonnektorAdapter;

// The one adapter that all tabs share, and the line above them that says how it is. Requests go to a worker, one at a
// time, in the order in which they were made.
class Backend : public Gtk::Box, public kit::Handlers {
 public:
  Backend();

  // Takes the configured back end, for as long as the page lives; one that refuses everything where there is none.
  void load();
  bool loaded() const { return adapter_ != nullptr; }
  // For what waits for no network.
  const KonnektorAdapter& adapter() const { return *adapter_; }

  // `work` gets the adapter, and `then` its Result. What is locked meanwhile are the button and the fields that say
  // whose answer it will be.
  template <class Work, class Then>
  void request(const kit::Items& locked, Work work, Then then) {
    enqueue(locked, [=, this]() mutable { run({locked, &waiting_, "Anfrage läuft …"}, work, then); });
  }
  // The same for what is sent. From the press on, the window is locked and stays open until it is known how it went:
  // whoever left while a silent gateway holds up the queue would believe that it was sent.
  template <class Work, class Then>
  void send(Work work, Then then) {
    if (!standing::allows(standing::Step::store)) return;
    auto& window = dynamic_cast<Gtk::Window&>(*get_root());
    sigc::connection stays_open = window.signal_close_request().connect([] { return true; }, false);
    const kit::Items whole{*window.get_child()};
    enqueue(whole, [=, this]() mutable {
      run({whole, &waiting_, "Wird gesendet …"}, work, [=](auto outcome) mutable {
        stays_open.disconnect();
        then(std::move(outcome));
      });
    });
    // Nobody needs what still waits as much as the window.
    if (!queue_.empty()) std::rotate(queue_.begin(), std::prev(queue_.end()), queue_.end());
  }

  void update_status_bar();

 private:
  template <class Work, class Then>
  void run(const background::Busy& busy, Work work, Then then) {
    background::run(
        *this, busy, [adapter = adapter_, work] { return work(*adapter); },
        [this, then](auto outcome) mutable {
          then(std::move(outcome));
          start_next();
        });
  }

  void enqueue(const kit::Items& locked, std::function<void()> start);
  void start_next();
  void show_status(const base::Result<business::ti_abstraction::Status>& status);

  business::ti_abstraction::Adapter adapter_;
  std::deque<std::function<void()>> queue_;
  bool running_ = false;
  bool asking_ = false;  // for the status: a silent gateway is asked once, however often the page comes to the front
  kit::Label status_{"Status: …"};
  kit::StatusLine waiting_;
};

}  // namespace ui::ti_admin
