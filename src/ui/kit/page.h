#pragma once

#include <string>
#include <utility>
#include <vector>

#include "ui/kit/handlers.h"
#include "ui/kit/layout.h"

namespace ui::kit {

// A column that shows what is stored. Its constructor says what stands where, and reads nothing.
class View : public Gtk::Box, public Handlers {
 public:
  // Reads what it shows. Whoever changed something calls it, too.
  virtual void refill() {}

 protected:
  View() : Gtk::Box(Gtk::Orientation::VERTICAL, static_cast<int>(Gap::normal)) {}

  void add(const Items& items);
};

// A page of the main window. It is made when it is first opened, and refilled whenever it comes to the front and when
// the global patient changes while it is there.
class Page : public View {
 protected:
  explicit Page(const std::string& title, const std::string& subtitle = "");
  Page();  // for one with a head of its own

  // The head of a page that has something before or behind its title.
  void add_head(Item before, const std::string& title, Item behind, const std::string& subtitle = "");
};

// A tab that reads nothing itself.
Gtk::Box& tab(const Items& items);

// Tabs with their titles. One that is a View is refilled when it comes to the front.
class Tabs : public Gtk::Notebook {
 public:
  Tabs();
  Tabs& with(const std::vector<std::pair<std::string, Item>>& tabs);
  // Refills the tab in front; a page's own `refill` calls it.
  void refill();
};

// Takes the place of `Gtk::make_managed`, for a view that nobody needs to hold: tabs_.with({{"Preise",
// make<Prices>()}})
template <class Widget, class... Arguments>
Widget& make(Arguments&&... arguments) {
  return *Gtk::make_managed<Widget>(std::forward<Arguments>(arguments)...);
}

}  // namespace ui::kit
