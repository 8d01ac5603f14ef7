#include "ui/kit/presses.h"

#include <cmath>
#include <optional>
#include <string_view>
#include <utility>

#include <gtkmm/eventcontrollerlegacy.h>

#include "ui/kit/early_layout.h"
#include "ui/kit/labels.h"
#include "ui/kit/stray_keys.h"

namespace ui::presses {
namespace {

constexpr char counting_mark[] = "counts-or-turns-pages";
constexpr gint64 quiet = G_USEC_PER_SEC;
// After a longer one, its release was lost, as where the key closed a window before it was let go.
constexpr guint32 longest_pause_of_a_held_key = 1000;

// Their times are those of the events, since a busy window hears of them late.
struct Click {
  GdkSurface* window = nullptr;
  double x = 0, y = 0;
  guint32 time = 0;
  bool on_button = false, counts = false;
};
struct Stroke {  // of Enter or Space
  guint key;
  guint32 time;
};

std::optional<Click> last_click;
gint64 last_press = 0;             // that was heard of
bool is_pressed = false;           // that button
GtkWidget* closed_menu = nullptr;  // soon after it
std::optional<Stroke> last_stroke;
bool is_down = false;          // that key
gint64 last_key = -quiet;      // of any kind
guint press_source = 0;        // what the main loop was at when somebody pressed something
bool moves_keyboard = false;   // that press
GtkWidget* reached = nullptr;  // by such a press, since the last stroke

guint current_source() {
  GSource* source = g_main_current_source();
  return source ? g_source_get_id(source) : 0;
}

int double_click_time() { return Gtk::Settings::get_default()->property_gtk_double_click_time().get_value(); }

bool within_double_click(guint32 before, guint32 now) { return std::cmp_less(now - before, double_click_time()); }

bool is_at_same_place(const Click& one, const Click& other) {
  return one.window == other.window &&
         std::hypot(one.x - other.x, one.y - other.y) <=
             Gtk::Settings::get_default()->property_gtk_double_click_distance().get_value();
}

bool counts(GtkWidget* widget) {
  if (!GTK_IS_BUTTON(widget)) return false;
  const char* label = gtk_button_get_label(GTK_BUTTON(widget));
  return g_object_get_data(G_OBJECT(widget), counting_mark) || g_strcmp0(label, "+") == 0 ||
         g_strcmp0(label, "−") == 0 || gtk_widget_get_ancestor(widget, GTK_TYPE_SPIN_BUTTON) ||
         gtk_widget_get_ancestor(widget, GTK_TYPE_CALENDAR);
}

GtkWidget* button_at(GtkWidget* within, double x, double y) {
  GtkWidget* widget = gtk_widget_pick(within, x, y, GTK_PICK_DEFAULT);
  // A popover hangs on its button, and is none.
  while (widget && !is_button(widget)) widget = GTK_IS_NATIVE(widget) ? nullptr : gtk_widget_get_parent(widget);
  return widget;
}

Click click_of(GdkEvent* event) {
  Click click{.window = gdk_event_get_surface(event), .time = gdk_event_get_time(event)};
  gdk_event_get_position(event, &click.x, &click.y);
  GtkNative* native = gtk_native_get_for_surface(click.window);
  double left = 0, top = 0;
  gtk_native_get_surface_transform(native, &left, &top);
  GtkWidget* button = button_at(GTK_WIDGET(native), click.x - left, click.y - top);
  click.on_button = button != nullptr;
  click.counts = button && counts(button);
  for (; GDK_IS_POPUP(click.window); click.window = gdk_popup_get_parent(GDK_POPUP(click.window))) {
    click.x += gdk_popup_get_position_x(GDK_POPUP(click.window));
    click.y += gdk_popup_get_position_y(GDK_POPUP(click.window));
  }
  return click;
}

bool is_spare_click(const Click& click) {
  const auto before = std::exchange(last_click, click);
  if (!before || !within_double_click(before->time, click.time)) return false;
  // One that began on a button must not choose a row either, nor bring the keyboard into a field. On a text, it marks a
  // word.
  if ((!click.on_button && !before->on_button) || (click.counts && before->counts)) return false;
  const bool spare = before->window != click.window || is_at_same_place(*before, click);
  last_click->on_button |= spare;
  return spare;
}

// GTK closes a menu at a press beside it, and tells nobody else of that press. So the second one of a double click
// would undo what the first one did.
void note_closed(GtkPopover* menu, gpointer) {
  const bool soon = last_click && g_get_monotonic_time() - last_press < double_click_time() * 1000;
  g_set_weak_pointer(&closed_menu, soon ? GTK_WIDGET(menu) : nullptr);
}

// After the release of such a press.
void open_again(GtkWidget* menu) {
  GtkWidget* opener = gtk_widget_get_parent(menu);
  if (GTK_IS_DROP_DOWN(opener))
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(gtk_widget_get_first_child(opener)), true);
  else if (opener)
    gtk_popover_popup(GTK_POPOVER(menu));
}

bool is_spare_stroke(guint key, guint32 time, GtkWidget* focus) {
  const bool is_held =
      std::exchange(is_down, true) && last_stroke->key == key && time - last_stroke->time < longest_pause_of_a_held_key;
  const auto before = std::exchange(last_stroke, Stroke{key, time});
  const bool brought = std::exchange(reached, nullptr) == focus;
  if (!focus) return false;
  // Enter also presses a form's button from within a field.
  if (is_held) return is_button(focus) || (key != GDK_KEY_space && !GTK_IS_TEXT_VIEW(focus));
  return GTK_IS_BUTTON(focus) && !counts(focus) && !brought && before && within_double_click(before->time, time);
}

gboolean hear(GtkEventController* controller, GdkEvent* event, gpointer) {
  const GdkEventType type = gdk_event_get_event_type(event);
  const guint key = type == GDK_KEY_PRESS || type == GDK_KEY_RELEASE ? gdk_key_event_get_keyval(event) : 0;
  const bool is_stroke = key == GDK_KEY_Return || key == GDK_KEY_KP_Enter || key == GDK_KEY_space;
  // Only the key that was pressed last repeats, so any other ends that as its own release does.
  if (key != 0 && is_stroke == (type == GDK_KEY_RELEASE)) is_down = false;
  if (type == GDK_BUTTON_RELEASE && !std::exchange(is_pressed, false) && closed_menu &&
      is_at_same_place(*last_click, click_of(event)))
    open_again(closed_menu);
  if (type != GDK_BUTTON_PRESS && type != GDK_KEY_PRESS) return false;

  g_set_weak_pointer(&closed_menu, nullptr);
  press_source = current_source();
  moves_keyboard = type == GDK_BUTTON_PRESS || key == GDK_KEY_Tab || key == GDK_KEY_ISO_Left_Tab ||
                   (key >= GDK_KEY_Left && key <= GDK_KEY_Down) || (key >= GDK_KEY_KP_Left && key <= GDK_KEY_KP_Down);
  (type == GDK_BUTTON_PRESS ? last_press : last_key) = g_get_monotonic_time();
  if (type == GDK_BUTTON_PRESS) {
    is_pressed = true;
    stray_keys::forget();
    return gdk_button_event_get_button(event) == GDK_BUTTON_PRIMARY && is_spare_click(click_of(event));
  }
  GtkWidget* around = gtk_event_controller_get_widget(controller);
  early_layout::lay_out(around);
  GtkWidget* focus = gtk_root_get_focus(gtk_widget_get_root(around));
  const bool is_stray = stray_keys::keep_back(event, is_stroke, focus ? focus : around);
  return (is_stroke && is_spare_stroke(key, gdk_event_get_time(event), focus)) || is_stray;
}

// GTK shows the button pressed first, and works it once the key is let go. The next key may have come by then, for what
// this one opens.
void press_at_once(GtkButton* button, gpointer) { g_signal_emit_by_name(button, "clicked"); }

// Nor does it wait until the switch has slid over: a form could be stored before.
void turn_at_once(GtkSwitch* turned, gpointer) { gtk_switch_set_active(turned, !gtk_switch_get_active(turned)); }

// A screen reader, for one, presses a button by other means than the window's own events.
gboolean note_click(GSignalInvocationHint*, guint, const GValue*, gpointer) {
  press_source = current_source();
  return true;
}

void hear_in(GtkWidget* window_or_popover) {
  // A gesture could not keep a press from others.
  GtkEventController* events = gtk_event_controller_legacy_new();
  gtk_event_controller_set_propagation_phase(events, GTK_PHASE_CAPTURE);
  g_signal_connect(events, "event", G_CALLBACK(hear), nullptr);
  gtk_widget_add_controller(window_or_popover, events);
}

// Not earlier, so that it hears of everything before the window's other controllers.
void start(GtkWidget* window, gpointer) {
  g_signal_handlers_disconnect_by_func(window, reinterpret_cast<gpointer>(start), nullptr);
  hear_in(window);
}

void follow_keyboard(GtkWindow* window, GParamSpec*, gpointer) {
  GtkWidget* focus = gtk_window_get_focus(window);
  reached = moves_keyboard && led_here() ? focus : nullptr;
  GtkWidget* popover = utils::newly_opened_popover(window, "its-presses-are-heard");
  if (!popover) return;
  hear_in(popover);
  g_signal_connect(popover, "closed", G_CALLBACK(note_closed), nullptr);
}

}  // namespace

void watch(GtkWindow* window) {
  static bool done = false;
  if (!std::exchange(done, true)) {
    for (const GType type : {GTK_TYPE_BUTTON, GTK_TYPE_SWITCH}) g_type_class_ref(type);  // before that, no signals
    g_signal_add_emission_hook(g_signal_lookup("clicked", GTK_TYPE_BUTTON), 0, note_click, nullptr, nullptr);
    g_signal_override_class_handler("activate", GTK_TYPE_BUTTON, G_CALLBACK(press_at_once));
    g_signal_override_class_handler("activate", GTK_TYPE_SWITCH, G_CALLBACK(turn_at_once));
  }
  g_signal_connect(window, "map", G_CALLBACK(start), nullptr);
  g_signal_connect(window, "notify::focus-widget", G_CALLBACK(follow_keyboard), nullptr);
}

// Notebooks' tabs and the entries of menus have no class of their own.
bool is_button(GtkWidget* widget) {
  const std::string_view name = gtk_widget_get_css_name(widget);
  return GTK_IS_BUTTON(widget) || GTK_IS_CHECK_BUTTON(widget) || GTK_IS_SWITCH(widget) || name == "tab" ||
         name == "modelbutton";
}

Gtk::Button& counting(Gtk::Button& button) {
  g_object_set_data(G_OBJECT(button.gobj()), counting_mark, button.gobj());
  return button;
}

void lead_to(Gtk::Widget& button) {
  button.grab_focus();
  reached = button.gobj();
}

bool is_on_button(Gtk::Widget& widget, double x, double y) { return button_at(widget.gobj(), x, y) != nullptr; }

void hold_back(Gtk::Widget& widget, std::function<bool(GdkEvent*)> is_late) {
  const auto events = Gtk::EventControllerLegacy::create();  // a gesture could not keep a press from others
  events->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  events->signal_event().connect(
      [is_late = std::move(is_late)](const Glib::RefPtr<const Gdk::Event>& event) {
        const Gdk::Event::Type type = event->get_event_type();
        return (type == Gdk::Event::Type::BUTTON_PRESS || type == Gdk::Event::Type::TOUCH_BEGIN) &&
               is_late(const_cast<GdkEvent*>(event->gobj()));
      },
      false);
  widget.add_controller(events);
}

bool led_here() { return press_source == current_source(); }

void when_nobody_types(sigc::slot<void()> work) {
  const gint64 wait = last_key + quiet - g_get_monotonic_time();
  if (wait <= 0 || led_here()) return work();
  Glib::signal_timeout().connect_once([work = std::move(work)] { when_nobody_types(work); },
                                      static_cast<unsigned>(wait / 1000 + 1));
}

}  // namespace ui::presses
