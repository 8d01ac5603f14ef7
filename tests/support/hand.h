#pragma once

#include <chrono>
#include <string>

#include <gtkmm.h>

// A person's hand on the mouse and the keyboard. What it does goes through the X server and GTK, as anybody's presses
// do. Screen::click and Screen::type go around both, and never meet a double click, a held key or the keyboard in
// another field.
//
//   support::Screen screen;
//   support::Hand hand;
//   hand.click("Temperatur:");           // the field with that caption, or the button with that text
//   hand.type("39,5");
//   hand.click(*field.get_last_child());  // any widget, such as its "+"
//   hand.double_click("Speichern");
//   hand.wheel("Temperatur:", 2);         // two notches down; negative ones go up
//   hand.key("shift+Tab");
//   hand.key("Return", 1s);               // held down for a second
//
// Each of these returns when the windows have settled. The keyboard is in the window that was opened or pressed last;
// once that is closed, in the one in front.
namespace support {

class Hand {
 public:
  // Where the pointer goes: the middle of a widget, or of the one that Screen::find finds by its text.
  struct Target {
    Target(Gtk::Widget& known) : widget(&known) {}
    Target(const char* text);
    Gtk::Widget* widget;
  };

  Hand();

  // A click of its own: where it could be taken for the second half of a double click, it waits first.
  void click(const Target& target, unsigned button = 1);
  // Where the pointer rests, without the least motion.
  void click_again() { press(1); }
  // Its second press meets whatever lies there by then.
  void double_click(const Target& target);
  void wheel(const Target& target, int notches);
  void drag(const Target& from, const Target& to);  // or where the hand slips

  void key(const std::string& name, std::chrono::milliseconds held = {});  // as GDK names it: "Return", "ctrl+z"
  void type(const std::string& text);                                      // what a German keyboard has

  static int bells();  // that have rung

  // Until what comes next is no part of a double click, nor of a key struck twice.
  void pause();

 private:
  struct Place {
    unsigned long window = 0;
    int x = 0, y = 0;  // on the screen
  };
  void point_at(const Target& target);
  void press(unsigned button);

  Place pointer_, pressed_;
  std::chrono::steady_clock::time_point pressed_at_, struck_at_;
};

}  // namespace support
