#include "ui/kit/page.h"

#include "ui/kit/speech.h"

namespace ui::kit {
namespace {

void refill_if_view(Gtk::Widget* widget) {
  if (auto* view = dynamic_cast<View*>(widget)) view->refill();
}

}  // namespace

void View::add(const Items& items) {
  append_to(*this, items);
  with_wrapping_rows(*this);
}

Page::Page() {
  set_margin(static_cast<int>(Gap::wide));
  set_expand();
}

Page::Page(const std::string& title, const std::string& subtitle) : Page() {
  add_head(nullptr, title, nullptr, subtitle);
}

void Page::add_head(Item before, const std::string& title, Item behind, const std::string& subtitle) {
  Gtk::Box& head =
      column({centered(row({before, styled(text(title).one_line(), "seiten-titel"), behind}))}, Gap::tight);
  if (!subtitle.empty()) head.append(centered(hint(subtitle)));
  head.set_margin_bottom(static_cast<int>(Gap::normal));
  append(head);
}

Gtk::Box& tab(const Items& items) { return with_wrapping_rows(column(items)); }

Tabs::Tabs() {
  set_vexpand();
  set_scrollable();
  // GTK would take it from a clicked tab into the page, where the next Enter presses a button that nobody turned to.
  const auto press = Gtk::GestureClick::create();
  press->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  press->signal_pressed().connect([this](int, double x, double y) {
    Gtk::Widget* pressed = pick(x, y);
    while (pressed && pressed != this && pressed->get_css_name() != "tab") pressed = pressed->get_parent();
    if (pressed && pressed != this) grab_focus();
  });
  add_controller(press);
  signal_switch_page().connect([this](Gtk::Widget* front, guint) {
    speech::name(*this, get_tab_label_text(*front));  // the tabs have the keyboard together
    if (get_mapped()) refill_if_view(front);
  });
}

Tabs& Tabs::with(const std::vector<std::pair<std::string, Item>>& tabs) {
  for (const auto& [title, content] : tabs) {
    content.widget->set_margin(static_cast<int>(Gap::normal));
    append_page(*content.widget, title);
    speech::name(*get_tab_label(*content.widget)->get_parent(), title);
  }
  if (get_n_pages() > 8) add_css_class("many-tabs");
  return *this;
}

void Tabs::refill() { refill_if_view(get_nth_page(get_current_page())); }

}  // namespace ui::kit
