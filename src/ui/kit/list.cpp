#include "ui/kit/list.h"

#include "ui/kit/early_layout.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/presses.h"
#include "ui/kit/speech.h"

namespace ui::kit {

List::List() : Gtk::Box(Gtk::Orientation::VERTICAL) {
  set_expand();
  notice_.set_margin(static_cast<int>(Gap::tight));
  notice_.set_visible(false);
  scrolled_.set_expand();
  scrolled_.set_focusable(true);
  scrolled_.add_css_class("list-rows");
  scrolled_.set_overlay_scrolling(false);  // it would lie on the last button of each row
  scrolled_.get_vadjustment()->signal_value_changed().connect(sigc::mem_fun(*this, &List::follow_scrolling));
  const auto soon = [this] { early_layout::once_laid_out(sigc::mem_fun(*this, &List::follow_layout)); };
  for (const auto& scroll : {scrolled_.get_hadjustment(), scrolled_.get_vadjustment()})
    scroll->signal_changed().connect(sigc::track_object(soon, *this));
  const auto keys = Gtk::EventControllerKey::create();
  keys->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);  // before a label takes them for its cursor
  keys->signal_key_pressed().connect(
      [this](guint key, guint, Gdk::ModifierType) {
        // GTK would go from the list straight to what follows it, past the buttons of the selected row.
        if (selectable_ && key == GDK_KEY_Tab && scrolled_.is_focus())
          return scrolled_.get_child()->child_focus(Gtk::DirectionType::TAB_FORWARD);
        if (!selectable_ || (key != GDK_KEY_Up && key != GDK_KEY_Down)) return false;
        hold_keyboard();
        const bool up = key == GDK_KEY_Up;
        if (chosen_ != nowhere)
          turn_to_place(up ? chosen_ - 1 : chosen_ + 1);
        else
          turn_to_place(up && gap_ > 0 ? gap_ - 1 : std::min(gap_, count_ - 1));
        return true;
      },
      false);
  scrolled_.add_controller(keys);
  const auto pointer = Gtk::EventControllerMotion::create();
  // It also leaves for the menu, which a new order would close.
  leaving_ = pointer->signal_leave().connect([this] {
    if (menu_.get_visible()) return;
    keep_bar(false);
    sort_anew();
  });
  add_controller(pointer);
  menu_.signal_closed().connect([this] { menu_closed_(); });
  body_.append(scrolled_);
  append_to(*this, {notice_, body_});
}

List::~List() {
  leaving_.disconnect();
  if (menu_.get_parent()) menu_.unparent();
}

void List::notice(const char* css_class, const Text& text) {
  forget_records();
  show_rows(0, nowhere);
  notice_.set_css_classes({css_class});
  notice_.set(text);
  notice_.set_visible();
  body_.set_visible(false);
}

void List::show_rows(std::size_t count, std::size_t chosen) {
  menu_.popdown();  // it would point at another row
  notice_.set_visible(false);
  body_.set_visible();
  count_ = count;
  chosen_ = chosen;
  rows_changed();
  find_pointer();
}

void List::find_pointer() {
  queue_allocate();  // without a new layout, GTK would not look, as where a list was only locked for a while
  const auto find = [this] {
    if (const auto clock = get_frame_clock()) clock->request_phase(Gdk::FrameClock::Phase::FLUSH_EVENTS);
  };
  Glib::signal_timeout().connect_once(sigc::track_object(find, *this), 100, Glib::PRIORITY_LOW);
}

void List::fit_rows(int most_height) {
  most_height_ = most_height;
  set_vexpand(false);
}

void List::keep_order() { keeps_order_ = true; }

void List::rest() {
  if (rests_until_ == 0)
    presses::hold_back(*scrolled_.get_child(), [this](GdkEvent*) { return g_get_monotonic_time() < rests_until_; });
  rests_until_ = g_get_monotonic_time() + presses::on_its_way;
  const auto scroll = scrolled_.get_vadjustment();
  if (!keyboard::is_in_use() && scroll->get_upper() > scroll->get_page_size()) keep_bar(true);
  find_pointer();
}

void List::keep_bar(bool keep) {
  Gtk::PolicyType across{}, down{};
  scrolled_.get_policy(across, down);
  scrolled_.set_policy(across, keep ? Gtk::PolicyType::ALWAYS : Gtk::PolicyType::AUTOMATIC);
}

void List::set_rows_height(int height) {
  if (most_height_ > 0) {
    const auto across = scrolled_.get_hadjustment();
    const int bar = across->get_upper() > across->get_page_size() ? scrolled_.get_hscrollbar()->get_height() : 0;
    scrolled_.set_min_content_height(std::min(height + bar, most_height_));
  }
  const auto scroll = scrolled_.get_vadjustment();
  scroll->set_upper(std::max<double>(height, scroll->get_page_size()));
}

double List::height_in_sight() {
  if (most_height_ > 0) return most_height_;
  // A list that was never laid out is at most as high as its window.
  const auto* window = dynamic_cast<Gtk::Widget*>(get_root());
  const double page = scrolled_.get_vadjustment()->get_page_size();
  return page == 0 && window ? window->get_height() : page;
}

void List::turn_to_place(std::size_t place) {
  if (place >= count_) return;
  choose(place);
  bring_into_sight(place);
}

void List::watch_row(Gtk::Widget& row, const std::size_t& place) {
  const auto focus = Gtk::EventControllerFocus::create();
  focus->signal_enter().connect([this, &row, &place] {
    speech::name(row, speech::text_in(row));
    choose(place);
  });
  row.add_controller(focus);
  if (!selectable_) return;
  row.set_focusable(true);
  const auto click = Gtk::GestureClick::create();
  click->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);  // before a label takes it for marking its text
  click->signal_pressed().connect([this, &row, &place](int, double, double) {
    choose(place);
    // Else the keyboard would stay in the row that was selected before.
    if ((row.get_state_flags() & Gtk::StateFlags::FOCUS_WITHIN) == Gtk::StateFlags()) hold_keyboard();
  });
  row.add_controller(click);
}

void List::choose(std::size_t place) {
  if (std::exchange(chosen_, place) == place) return;
  mark_rows();
  selected_.emit();
}

void List::mark(Gtk::Widget& row, std::size_t place) const {
  const bool chosen = place == chosen_ && place != nowhere;
  // The arrow keys select. Tab must not, on its way to the buttons that work on the selected row.
  if (selectable_) row.set_can_focus(chosen);
  if (!chosen) return row.unset_state_flags(Gtk::StateFlags::SELECTED);
  row.set_state_flags(Gtk::StateFlags::SELECTED, false);
  // The list has the keyboard, not the row.
  if (selectable_) speech::name(scrolled_, speech::text_in(row));
}

void List::follow_scrolling() {
  // Laying out a window may scroll, too. Rows must not change just then; `follow_layout` comes right after.
  const auto scroll = scrolled_.get_vadjustment();
  if (scroll->get_page_size() == page_size_ && scroll->get_upper() == upper_) place_rows();
}

void List::follow_layout() {
  page_size_ = scrolled_.get_vadjustment()->get_page_size();
  upper_ = scrolled_.get_vadjustment()->get_upper();
  place_rows();
}

void List::open_menu(Gtk::Widget& at, const std::vector<MenuEntry>& entries) {
  Gtk::Box& buttons = column({}, Gap::tight);
  for (const MenuEntry& entry : entries) {
    const auto work = [this, chosen = entry.work] {
      menu_.popdown();
      chosen();
    };
    buttons.append(wide(with_tooltip(button(entry.text, work), entry.tooltip)));
  }
  menu_.set_child(buttons);
  menu_closed_ = sigc::track_object([&at] { at.grab_focus(); }, at);
  // It hangs on the list and only points to the row: what scrolls turns to whatever inside it has the keyboard.
  if (!menu_.get_parent()) menu_.set_parent(*this);
  double left = 0, top = 0;
  at.translate_coordinates(*this, 0, 0, left, top);
  menu_.set_pointing_to({static_cast<int>(left), static_cast<int>(top), at.get_width(), at.get_height()});
  menu_.popup();
}

Gtk::Button& List::menu_link(const Text& text, std::vector<MenuEntry> entries) {
  Gtk::Button& made = link_button(text, {});
  made.signal_clicked().connect([this, &made, entries = std::move(entries)] { open_menu(made, entries); });
  return made;
}

}  // namespace ui::kit
