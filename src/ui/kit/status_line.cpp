#include "ui/kit/status_line.h"

#include "ui/kit/presses.h"
#include "ui/kit/speech.h"

namespace ui::kit {

StatusLine::StatusLine() : Gtk::Box(Gtk::Orientation::HORIZONTAL, static_cast<int>(Gap::normal)) {
  bar_.set_valign(Gtk::Align::CENTER);
  append_to(*this, {spinner_, label_, wide(bar_)});
  clear();
}

void StatusLine::failed(const Text& text) {
  show_as("status-failed", text);
  if (presses::led_here() && get_mapped()) error_bell();
}

void StatusLine::busy(const Text& text) {
  say(text);
  spinner_.set_visible();
  spinner_.start();
  set_visible();
}

void StatusLine::progress(std::size_t done, std::size_t total) {
  bar_.set_visible(total > 0);
  if (total > 0) bar_.set_fraction(static_cast<double>(done) / static_cast<double>(total));
}

void StatusLine::show_as(const char* css_class, const Text& text) {
  label_.set_css_classes({css_class});
  label_.set(text);
  spinner_.stop();
  spinner_.set_visible(false);
  bar_.set_visible(false);
  set_visible(!text.empty());
  if (!text.empty()) speech::say(*this, label_.get_text());
}

}  // namespace ui::kit
