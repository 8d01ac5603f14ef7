#pragma once

#include <string>
#include <utility>
#include <vector>

#include <gtkmm.h>

#include "ui/look/markup.h"

// The builders that say what stands where. What they make belongs to the widget that it is put into.
namespace ui::kit {

using markup::bold, markup::colored, markup::rich, markup::small, markup::tag, markup::Text;

// The one scale of spacings.
enum class Gap { none = 0, tight = 4, normal = 8, wide = 16 };

// A widget in a layout: a member of the page, or what a builder made. `nullptr` leaves its place out.
struct Item {
  Item(Gtk::Widget& present) : widget(&present) {}
  Item(Gtk::Widget* present_or_not) : widget(present_or_not) {}
  Gtk::Widget* widget;
};
using Items = std::vector<Item>;

// A text that wraps, can be selected and copied, and whose colours stay legible in both looks.
class Label : public Gtk::Label {
 public:
  explicit Label(const Text& text = {});
  void set(const Text& text);
  // In one line, which ends in "…" after that many characters or where there is no more room.
  Label& one_line(int characters = 50);

 private:
  void on_map() override;
  void on_state_flags_changed(Gtk::StateFlags before) override;
  void measure_vfunc(Gtk::Orientation orientation, int for_size, int& least, int& natural, int& least_baseline,
                     int& natural_baseline) const override;
  void paint();

  Text text_;
  std::size_t most_characters_ = 10'000;
  bool dark_ = false, touched_before_ = false;
};

Label& text(const Text& text);
Label& heading(const Text& text);
Label& hint(const Text& text);  // quieter than a text
Label& mono(const Text& text);

Gtk::Box& row(const Items& items, Gap gap = Gap::normal);
Gtk::Box& column(const Items& items, Gap gap = Gap::normal);
// Rows whose items stand below each other. The last item of a short row takes the columns that are left.
Gtk::Grid& grid(const std::vector<Items>& rows, Gap gap = Gap::normal);
// What belongs together, in a frame with or without a title.
Gtk::Box& framed(const Text& title, const Items& items);
// Takes the height that is left, and scrolls where that is not enough.
Gtk::ScrolledWindow& scrolled(Item content);
// Puts the content into the window, as high as it likes to be: the least height of a wrapped text is that of one line.
void scroll(Gtk::ScrolledWindow& window, Gtk::Widget& content);
Gtk::Widget& separator();
// In a row, pushes what follows to the end.
Gtk::Widget& spacer();

// The rows in this column, and in the columns within it, go on in a next line where one is too short, so that no page
// scrolls sideways with large letters. Those of a page or a tab do so anyway.
Gtk::Box& with_wrapping_rows(Gtk::Box& column);

void append_to(Gtk::Box& box, const Items& items);
// For the few things that are built anew at every refill. Records belong into a list.
void replace_in(Gtk::Box& box, const Items& items);

// Says what a widget shows, such as a visit's row by the visit's id, so that it is known again where it is drawn anew.
// The cards of a CardList are known by the `id` of their records.
Gtk::Widget& known_as(Item item, const std::string& name);
// Null where it has no name.
const char* known_name(Gtk::Widget& widget);

// A caption names its field, for assistive tools and in the field's own refusals.
Label& caption(const std::string& name, Item field);
Gtk::Box& captioned(const std::string& name, Item field);        // before the field
Gtk::Box& captioned_above(const std::string& name, Item field);  // above it, as in forms
// Captions in one column and their fields in the next.
Gtk::Grid& captioned_grid(const std::vector<std::pair<std::string, Item>>& fields);

// A field that can say what is wrong with its input.
class Named {
 public:
  virtual ~Named() = default;
  // "Preis pro Minute (€):" names the field "Preis pro Minute".
  void name_after(const std::string& caption);

 protected:
  // "Preis pro Minute: " and the request.
  std::string named(const std::string& request) const { return name_.empty() ? request : name_ + ": " + request; }

 private:
  std::string name_;
};

class Button : public Gtk::Button {
 public:
  explicit Button(const std::string& label, sigc::slot<void()> work = {});
  Button& suggested();    // the one thing that most people came for
  Button& destructive();  // what cannot be taken back
};

// Of an icon that only goes with a text. It becomes as much darker as the light look needs.
inline constexpr char icon_color[] = "#e0e0e0";

Button& button(const std::string& label, sigc::slot<void()> work);
// With an icon before its label.
Button& button(const std::string& svg, const std::string& label, sigc::slot<void()> work);
// Above a list stand, in this order: whose records they are, the highlighted button that makes a new one, and the one
// that reads them again. What works on the selected row stands below the list.
Button& new_button(const std::string& label, sigc::slot<void()> work);
Button& refresh_button(sigc::slot<void()> work, const std::string& tooltip = "Liste aktualisieren");
// A text that leads somewhere.
Gtk::Button& link_button(const Text& text, sigc::slot<void()> work);
// A button of an icon alone. Its name is the tooltip, and what a screen reader says.
Gtk::Button& icon_button(const std::string& svg, const std::string& name, sigc::slot<void()> work);

// Each of these returns its widget, to stand in a layout: row({wide(search_), styled(text("…"), "feldwert")}).
Gtk::Widget& wide(Item item);      // takes the width that is left
Gtk::Widget& tall(Item item);      // takes the height that is left
Gtk::Widget& narrow(Item item);    // takes no more width than it needs
Gtk::Widget& filling(Item item);   // as wide as its column
Gtk::Widget& centered(Item item);  // in the middle of its column
Gtk::Widget& at_top(Item item);    // at the top of its row
Gtk::Widget& indented(Item item);
Gtk::Widget& styled(Item item, const std::string& css_class);  // look/styles/base.css lists them
Gtk::Widget& with_tooltip(Item item, const std::string& text);

}  // namespace ui::kit
