#include "support/hand.h"

#include <algorithm>
#include <cstdlib>

#include <gtest/gtest.h>

#include "support/screen.h"

// Last, since it makes macros of common words.
#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>
#include <gdk/x11/gdkx.h>

namespace support {
namespace {

// Longer than most desktops have it: on a busy machine, a second press may come late.
constexpr std::chrono::milliseconds double_click_time(1000);
constexpr int same_place = 10;

Display* server() { return gdk_x11_display_get_xdisplay(gdk_display_get_default()); }

void let_pass(std::chrono::steady_clock::time_point press) {
  // GTK counts from the moment when it hears of the press.
  const auto over = press + double_click_time + std::chrono::milliseconds(200);
  Screen::until([&] { return std::chrono::steady_clock::now() > over; });
}

void settle() {
  XSync(server(), False);
  Screen::settle();
}

// What a window manager would do.
void give_keyboard(Gtk::Window& window) {
  if (window.is_active()) return;
  XSetInputFocus(server(), gdk_x11_surface_get_xid(window.get_surface()->gobj()), RevertToParent, CurrentTime);
  settle();
}

void stroke(guint key, bool down) {
  GdkKeymapKey* places = nullptr;
  int count = 0;
  if (!gdk_display_map_keyval(gdk_display_get_default(), key, &places, &count)) {
    ADD_FAILURE() << "no key for " << gdk_keyval_name(key);
    return;
  }
  const GdkKeymapKey place = places[0];
  g_free(places);
  const auto send = [](unsigned code, bool pressed) { XTestFakeKeyEvent(server(), code, pressed, CurrentTime); };
  const auto with = [&](KeySym modifier) { send(XKeysymToKeycode(server(), modifier), down); };
  // Shift and AltGr go down before their key and up after it.
  if (!down) send(place.keycode, false);
  if (place.level & 1) with(GDK_KEY_Shift_L);
  if (place.level & 2) with(GDK_KEY_ISO_Level3_Shift);
  if (down) send(place.keycode, true);
}

int rung = 0;

gboolean note_bell(GdkDisplay*, gpointer event, gpointer of_keyboard) {
  const auto* heard = static_cast<const XkbAnyEvent*>(event);
  if (heard->type == GPOINTER_TO_INT(of_keyboard) && heard->xkb_type == XkbBellNotify) ++rung;
  return false;
}

}  // namespace

Hand::Target::Target(const char* text) : widget(Screen::find(text)) {}

Hand::Hand() {
  Gtk::Settings::get_default()->property_gtk_double_click_time() = static_cast<int>(double_click_time.count());
  EXPECT_EQ(std::system("setxkbmap de"), 0);
  int of_keyboard = 0;
  XkbQueryExtension(server(), nullptr, &of_keyboard, nullptr, nullptr, nullptr);
  XkbSelectEvents(server(), XkbUseCoreKbd, XkbBellNotifyMask, XkbBellNotifyMask);
  g_signal_connect(gdk_display_get_default(), "xevent", G_CALLBACK(note_bell), GINT_TO_POINTER(of_keyboard));
  settle();
}

int Hand::bells() { return rung; }

void Hand::click(const Target& target, unsigned button) {
  point_at(target);
  if (pointer_.window != pressed_.window ||
      std::max(std::abs(pointer_.x - pressed_.x), std::abs(pointer_.y - pressed_.y)) <= same_place)
    let_pass(pressed_at_);
  press(button);
}

void Hand::double_click(const Target& target) {
  click(target);
  // A hand is never quite still, and only a motion tells GTK what has come to lie there.
  XTestFakeRelativeMotionEvent(server(), 1, 0, CurrentTime);
  settle();
  press(1);
}

void Hand::wheel(const Target& target, int notches) {
  point_at(target);
  for (int notch = 0; notch < std::abs(notches); ++notch) press(notches > 0 ? 5 : 4);
}

void Hand::drag(const Target& from, const Target& to) {
  point_at(from);
  pause();
  // The mark of a window manager, without which GTK finds no window to drop anything on.
  const Atom state = XInternAtom(server(), "WM_STATE", False);
  const long normal[] = {NormalState, None};
  XChangeProperty(server(), pointer_.window, state, state, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(normal), 2);
  XTestFakeButtonEvent(server(), 1, True, CurrentTime);
  settle();
  // A drag begins after a first step, and finds out where it is at each of the others.
  for (int step = 0; step < 4; ++step) {
    XTestFakeRelativeMotionEvent(server(), 5, 5, CurrentTime);
    settle();
  }
  point_at(to);
  XTestFakeRelativeMotionEvent(server(), 1, 1, CurrentTime);
  settle();
  XTestFakeButtonEvent(server(), 1, False, CurrentTime);
  settle();
}

void Hand::key(const std::string& name, std::chrono::milliseconds held) {
  const auto windows = Screen::windows();
  if (!windows.empty() && std::ranges::none_of(windows, &Gtk::Window::is_active)) give_keyboard(*windows.back());
  std::vector<guint> keys;
  for (std::size_t begin = 0, end = 0; end != std::string::npos; begin = end + 1) {
    end = name.find('+', begin);
    const std::string one = name.substr(begin, end - begin);
    keys.push_back(one == "ctrl"    ? GDK_KEY_Control_L
                   : one == "shift" ? GDK_KEY_Shift_L
                   : one == "alt"   ? GDK_KEY_Alt_L
                                    : gdk_keyval_from_name(one.c_str()));
  }
  for (const guint key : keys) stroke(key, true);
  if (held.count() > 0) Screen::until([] { return false; }, held);
  for (auto key = keys.rbegin(); key != keys.rend(); ++key) stroke(*key, false);
  settle();
  struck_at_ = std::chrono::steady_clock::now();
}

void Hand::type(const std::string& text) {
  for (const gunichar letter : Glib::ustring(text)) key(gdk_keyval_name(gdk_unicode_to_keyval(letter)));
}

void Hand::pause() { let_pass(std::max(pressed_at_, struck_at_)); }

void Hand::point_at(const Target& target) {
  if (!target.widget) return;
  settle();
  Gtk::Widget* widget = target.widget;
  // A field's buttons lie beside its text.
  if (GTK_IS_EDITABLE(widget->gobj()))
    if (GtkEditable* text = gtk_editable_get_delegate(GTK_EDITABLE(widget->gobj())))
      widget = Glib::wrap(GTK_WIDGET(text));
  Gtk::Native& native = *widget->get_native();
  auto& whole = dynamic_cast<Gtk::Widget&>(native);
  double x = 0, y = 0, left = 0, top = 0;
  widget->translate_coordinates(whole, widget->get_width() / 2.0, widget->get_height() / 2.0, x, y);
  const Gtk::Widget* there = whole.pick(x, y, Gtk::PickFlags::INSENSITIVE);
  if (there != widget && !(there && there->is_ancestor(*widget)))
    ADD_FAILURE() << "out of the pointer's reach: " << widget->get_css_name();
  if (auto* window = dynamic_cast<Gtk::Window*>(widget->get_root())) give_keyboard(*window);

  native.get_surface_transform(left, top);
  Window child = 0;
  pointer_.window = gdk_x11_surface_get_xid(native.get_surface()->gobj());
  XTranslateCoordinates(server(), pointer_.window, DefaultRootWindow(server()), static_cast<int>(x + left),
                        static_cast<int>(y + top), &pointer_.x, &pointer_.y, &child);
  XTestFakeMotionEvent(server(), -1, pointer_.x, pointer_.y, CurrentTime);
  settle();
}

void Hand::press(unsigned button) {
  pressed_ = pointer_;
  XTestFakeButtonEvent(server(), button, True, CurrentTime);
  settle();
  pressed_at_ = std::chrono::steady_clock::now();  // not before the server's own time of it
  XTestFakeButtonEvent(server(), button, False, CurrentTime);
  settle();
}

}  // namespace support
