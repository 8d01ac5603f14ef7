#include "ui/kit/keyboard.h"

#include <string_view>

#include "ui/kit/labels.h"

namespace ui::keyboard {
namespace {

bool in_use = false;  // for all windows: a form that a key opened shows its first field at once

// What somebody presses is in sight. Of a wide thing that gets the keyboard so, GTK would scroll to the far end.
void hold_still_around(Gtk::Widget* pressed) {
  for (; pressed; pressed = pressed->get_parent()) {
    auto* view = dynamic_cast<Gtk::Viewport*>(pressed);
    if (!view || !view->get_scroll_to_focus()) continue;
    view->set_scroll_to_focus(false);
    Glib::signal_idle().connect_once(sigc::track_object([view] { view->set_scroll_to_focus(true); }, *view),
                                     Glib::PRIORITY_HIGH);
  }
}

// GTK takes a tick box that stands alone for a group of one, of which an arrow key would choose the next: it changes.
void keep_single_tick(GtkWindow* window, GtkDirectionType direction, gpointer) {
  GtkWidget* focus = gtk_window_get_focus(window);
  if (direction == GTK_DIR_TAB_FORWARD || direction == GTK_DIR_TAB_BACKWARD || !GTK_IS_CHECK_BUTTON(focus)) return;
  const std::string_view mark = gtk_widget_get_css_name(gtk_widget_get_first_child(focus));
  if (mark != "radio") g_signal_stop_emission_by_name(window, "move-focus");
}

}  // namespace

void intercept(Gtk::Widget& widget, sigc::slot<bool(guint key)> hear) {
  const auto keys = Gtk::EventControllerKey::create();
  keys->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  keys->signal_key_pressed().connect(sigc::hide(sigc::hide(std::move(hear))), false);
  widget.add_controller(keys);
}

void watch(Gtk::Window& window) {
  g_signal_connect(window.gobj(), "move-focus", G_CALLBACK(keep_single_tick), nullptr);
  const auto note_key = [](guint) {
    in_use = true;
    return false;
  };
  intercept(window, note_key);
  window.property_focus_widget().signal_changed().connect(sigc::track_object(
      [&window, note_key] {
        if (GtkWidget* popover = utils::newly_opened_popover(window.gobj(), "its-keys-count"))
          intercept(*Glib::wrap(popover), note_key);
      },
      window));
  const auto click = Gtk::GestureClick::create();
  click->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  click->signal_pressed().connect([&window](int, double x, double y) {
    in_use = false;
    window.set_focus_visible(false);
    hold_still_around(window.pick(x, y));
  });
  window.add_controller(click);
  // Tracked, since a screen reader may hold on to a window that was closed, and GTK goes on hiding its focus.
  const auto show_focus = sigc::track_object(
      [&window] {
        if (in_use && !window.get_focus_visible()) window.set_focus_visible(true);
      },
      window);
  window.signal_map().connect(show_focus);
  window.property_focus_visible().signal_changed().connect(show_focus);
}

bool is_in_use() { return in_use; }

bool is_in(const Gtk::Widget& widget) {
  const Gtk::Widget* focus = widget.get_root() ? widget.get_root()->get_focus() : nullptr;
  while (focus && focus != &widget) focus = focus->get_parent();
  return focus != nullptr;
}

void follow_into(Gtk::Widget& page) {
  if (in_use && page.get_mapped() && !is_in(page)) utils::focus_in_place(page);
}

void leave_by_tab(Gtk::ListBox& list) {
  intercept(list, [&list](guint key) {
    if (key != GDK_KEY_Tab && key != GDK_KEY_ISO_Left_Tab) return false;
    const auto direction = key == GDK_KEY_Tab ? Gtk::DirectionType::TAB_FORWARD : Gtk::DirectionType::TAB_BACKWARD;
    list.set_can_focus(false);
    g_signal_emit_by_name(list.get_root()->gobj(), "move-focus", static_cast<GtkDirectionType>(direction));
    list.set_can_focus();
    return true;
  });
}

}  // namespace ui::keyboard
