#pragma once

#include <cstddef>

#include "base/result.h"
#include "ui/kit/layout.h"

namespace ui::kit {

// What became of the last thing that somebody did. It takes no room while it has nothing to say.
class StatusLine : public Gtk::Box {
 public:
  StatusLine();

  void done(const Text& text) { show_as("status-done", text); }
  // Also rings the bell where it answers a press: whoever copies from paper would type the next entry into the fields.
  void failed(const Text& text);
  void warn(const Text& text) { show_as("status-warning", text); }
  void say(const Text& text) { show_as("status-plain", text); }
  // What is wrong whatever anybody does, as red as a failure.
  void alert(const Text& text) { show_as("status-failed", text); }
  void busy(const Text& text);
  // Adds a bar to a busy line.
  void progress(std::size_t done, std::size_t total);
  void clear() { say({}); }

  // Says `success`, or the error behind its prefix; true where it went well.
  template <class Value>
  bool report(const base::Result<Value>& outcome, const Text& success = {}, const Text& failure = "Fehler: ") {
    outcome ? done(success) : failed(failure + outcome.error().text);
    return outcome.has_value();
  }

 private:
  void show_as(const char* css_class, const Text& text);

  Gtk::Spinner spinner_;
  Label label_;
  Gtk::ProgressBar bar_;
};

}  // namespace ui::kit
