#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include <gtkmm.h>

#include "app_state.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"

// Windows as a person uses them: found and pressed by the text on them.
namespace support {

// A program on a data folder of its own, with its application and state. The window under test is opened by the test.
class Screen {
 public:
  Screen();
  ~Screen();

  DataFolder folder;
  Glib::RefPtr<Gtk::Application> app;
  app_state::AppState state;

  // As one of the accounts that every installation starts with: "admin", "user" or "gast".
  void log_in(const std::string& username);

  // Brings a page to the front. Without a main window, that is in one that holds the pages alone.
  void open(const std::string& page);

  // Lets the main loop work until it has had nothing to do for two pictures.
  static void settle();
  // The same until something is true; false when it never became so.
  static bool until(const std::function<bool()>& condition,
                    std::chrono::milliseconds at_most = std::chrono::seconds(20));

  static void finish_work();  // until no worker is left

  // Everything below works on what a person can reach: visible widgets, and only those of a modal window where one is
  // open. It fails the test where the text is not there.
  static std::vector<Gtk::Window*> windows();
  static bool shows(const std::string& text);  // as a part of a label, a button or an entry
  // What `click` presses with that text, else the field that `type` fills.
  static Gtk::Widget* find(const std::string& text, int nth = 1);
  static double top_of(const std::string& text);  // in its window
  // A button, a check box, a tab, the switch with that caption, or the row of a list that shows it.
  static void click(const std::string& text, int nth = 1);
  static void type(const std::string& field, const std::string& text, int nth = 1);  // by placeholder or caption
  static std::string typed(const std::string& field, int nth = 1);
  static void choose(const std::string& field, const std::string& text, int nth = 1);  // in a drop-down
  static void choose_file(const std::filesystem::path& file);                          // in the chooser that is open
  static bool press_escape();  // whether the window in front had a use for it

  // All widgets of a kind that a person can see, in reading order.
  template <class Widget>
  static std::vector<Widget*> all() {
    std::vector<Widget*> found;
    visit([&](Gtk::Widget& widget) {
      if (auto* wanted = dynamic_cast<Widget*>(&widget)) found.push_back(wanted);
    });
    return found;
  }

 private:
  static void visit(const std::function<void(Gtk::Widget&)>& see);
};

}  // namespace support
