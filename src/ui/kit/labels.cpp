#include "ui/kit/labels.h"

#include <algorithm>

#include "base/text.h"

namespace ui::utils {
namespace {

// Whether clicks on the label are meant for a button, or for the entry whose placeholder it is. The tabs of a notebook
// are buttons as well, though GTK has no class for them.
bool belongs_to_control(const Gtk::Widget& widget) {
  for (const Gtk::Widget* parent = widget.get_parent(); parent; parent = parent->get_parent())
    if (dynamic_cast<const Gtk::Button*>(parent) || dynamic_cast<const Gtk::CheckButton*>(parent) ||
        dynamic_cast<const Gtk::Editable*>(parent) || parent->get_css_name() == "tab")
      return true;
  return false;
}

void copy_selection(Gtk::Label& label) {
  int from = 0, to = 0;
  if (!label.get_selection_bounds(from, to)) return;
  if (const auto chosen = auswahl_als_text(label.get_text().raw(), from, to)) label.get_clipboard()->set_text(*chosen);
}

}  // namespace

std::optional<std::string> auswahl_als_text(std::string_view text, std::int32_t from, std::int32_t to) {
  const auto begin = static_cast<std::size_t>(std::max(0, std::min(from, to)));
  const auto end = std::min(static_cast<std::size_t>(std::max({0, from, to})), base::text::length(text));
  if (begin >= end) return std::nullopt;
  return base::text::first(text, end).substr(base::text::first(text, begin).size());
}

void mache_kopierbar(Gtk::Label& label) {
  if (belongs_to_control(label)) return;
  label.set_selectable();

  // A click gives it the keyboard, for Control+c. Tab passes it by: on most pages there are dozens of labels on the way
  // to the next button.
  label.set_can_focus(false);
  const auto press = Gtk::GestureClick::create();
  press->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  press->signal_pressed().connect([&label](int, double, double) { label.set_can_focus(); });
  label.add_controller(press);
  const auto focus = Gtk::EventControllerFocus::create();
  // It also hears of the leave when the label goes with the keyboard in it.
  focus->signal_leave().connect(sigc::track_object([&label] { label.set_can_focus(false); }, label));
  label.add_controller(focus);

  const auto click = Gtk::GestureClick::create();
  click->set_button(GDK_BUTTON_SECONDARY);
  click->signal_pressed().connect([&label](int, double, double) { copy_selection(label); });
  label.add_controller(click);

  const auto keys = Gtk::EventControllerKey::create();
  keys->signal_key_pressed().connect(
      [&label](guint key, guint, Gdk::ModifierType state) {
        if (key != GDK_KEY_c || (state & Gdk::ModifierType::CONTROL_MASK) == Gdk::ModifierType()) return false;
        copy_selection(label);
        return true;
      },
      false);
  label.add_controller(keys);
}

void grab_focus_on_click(Gtk::Entry& entry) {
  const auto click = Gtk::GestureClick::create();
  click->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  // Without selecting: the next key must add to the text, not replace it.
  click->signal_pressed().connect([&entry](int, double, double) {
    if (!entry.has_focus()) gtk_entry_grab_focus_without_selecting(entry.gobj());
  });
  entry.add_controller(click);
}

void bring_into_sight(Gtk::Widget& widget) {
  if (!widget.get_mapped()) return;
  const auto scroll = [](Gtk::Adjustment& place, double start, int length) {
    start += place.get_value();
    const double least = start + length - place.get_page_size();
    // Unlike `clamp_page`, it ends the way to elsewhere on which GTK may be.
    place.set_value(std::min(start, std::max(place.get_value(), least)));
  };
  for (Gtk::Widget* around = widget.get_parent(); around; around = around->get_parent()) {
    auto* view = dynamic_cast<Gtk::Viewport*>(around);
    double left = 0, top = 0;
    if (!view || !widget.translate_coordinates(*view, 0, 0, left, top)) continue;
    scroll(*view->get_hadjustment(), left, widget.get_width());
    scroll(*view->get_vadjustment(), top, widget.get_height());
    view->size_allocate(view->get_allocation(), -1);  // GTK would move what is in it only with the next picture
  }
}

void attach_popover(Gtk::Button& button, Gtk::Popover& popover) {
  popover.set_parent(button);
  // Whichever way the button goes: GTK does not let a popover outlive what it hangs on.
  button.signal_destroy().connect(sigc::track_object([&popover] { popover.unparent(); }, popover));
  button.signal_clicked().connect(sigc::track_object(
      [&button, &popover] {
        if (popover.get_visible()) return popover.popdown();
        bring_into_sight(button);
        popover.popup();
      },
      popover));
}

GtkWidget* newly_opened_popover(GtkWindow* window, const char* heard_mark) {
  GtkWidget* focus = gtk_window_get_focus(window);
  GtkWidget* popover = focus ? gtk_widget_get_ancestor(focus, GTK_TYPE_POPOVER) : nullptr;
  if (!popover || g_object_get_data(G_OBJECT(popover), heard_mark)) return nullptr;
  g_object_set_data(G_OBJECT(popover), heard_mark, popover);
  return popover;
}

namespace {

void without_scrolling(Gtk::Widget& widget, const sigc::slot<void()>& take_keyboard) {
  std::vector<Gtk::Viewport*> following;
  for (Gtk::Widget* around = &widget; around; around = around->get_parent())
    if (auto* view = dynamic_cast<Gtk::Viewport*>(around); view && view->get_scroll_to_focus())
      following.push_back(view);
  for (Gtk::Viewport* view : following) view->set_scroll_to_focus(false);
  take_keyboard();
  for (Gtk::Viewport* view : following) view->set_scroll_to_focus(true);
}

}  // namespace

void focus_in_place(Gtk::Widget& widget) {
  without_scrolling(widget, [&] { widget.child_focus(Gtk::DirectionType::TAB_FORWARD); });
}

void rest_in_place(Gtk::Widget& widget) {
  widget.set_focusable();
  without_scrolling(widget, [&] { widget.get_root()->set_focus(widget); });
}

void rest_beside(Gtk::Widget& widget) {
  Gtk::Widget& around = *widget.get_parent();
  if (GTK_IS_WINDOW(around.gobj())) return widget.get_root()->unset_focus();
  const bool is_stop = around.get_focusable();
  rest_in_place(around);
  around.set_focusable(is_stop);  // for Tab, later on
  gtk_widget_set_focus_child(around.gobj(), widget.gobj());
}

void retire(Gtk::Widget& widget) {
  widget.set_visible(false);
  const auto remove = [&widget] {
    if (auto* box = dynamic_cast<Gtk::Box*>(widget.get_parent())) box->remove(widget);
  };
  Glib::signal_idle().connect_once(sigc::track_object(remove, widget), Glib::PRIORITY_HIGH);
}

}  // namespace ui::utils
