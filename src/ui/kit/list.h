#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"
#include "ui/kit/layout.h"

// What the two lists have in common: RecordList for tables, CardList for everything else.
namespace ui::kit {

struct MenuEntry {
  std::string text;
  sigc::slot<void()> work;
  std::string tooltip = {};
};

class List : public Gtk::Box {
 public:
  // A line of text in place of the rows.
  void show_notice(const Text& text) { notice("dim-label", text); }
  void show_failure(const Text& text) { notice("status-failed", text); }

  // Lets a click or the keyboard select a row, for buttons that work on "the selected one".
  void make_selectable() { selectable_ = true; }
  sigc::signal<void()>& signal_selected() { return selected_; }
  // For a list among other things in a column that scrolls: as high as its rows, up to that many pixels. Without it, a
  // list takes the height that is left.
  void fit_rows(int most_height = 360);
  // Scrolls to the row that is chosen or has the keyboard, where there is one.
  void show_chosen() {
    if (chosen_ != nowhere) bring_into_sight(chosen_);
  }
  // Before a list is filled again because somebody pressed something in a row: the rows stay in their order, and what
  // is new comes after them, until the pointer leaves the list. Another's new row would slide under the pointer and
  // take the next press. Where the press removed a row, the list rests, and the arrow keys go on from where that stood.
  void keep_order();
  // For 0.7 seconds, clicks on rows do nothing: an impatient one is still meant for the row that was there before.
  void rest();
  void scroll_to_top() { scrolled_.get_vadjustment()->set_value(0); }

  // The row menu, pointing at a widget of a row.
  void open_menu(Gtk::Widget& at, const std::vector<MenuEntry>& entries);
  // A link that opens it.
  Gtk::Button& menu_link(const Text& text, std::vector<MenuEntry> entries);

 protected:
  static constexpr std::size_t nowhere = static_cast<std::size_t>(-1);

  List();
  ~List() override;

  // Shows that many other rows; `chosen` is the place where the chosen record stands now.
  void show_rows(std::size_t count, std::size_t chosen);
  // Chooses the row and scrolls to it.
  void turn_to_place(std::size_t place);
  // Makes the widget a row that is chosen by a click and when the keyboard enters it.
  void watch_row(Gtk::Widget& row, const std::size_t& place);
  void choose(std::size_t place);
  // Takes the keyboard from a row that goes, so that no other row is selected in its place.
  void hold_keyboard() { scrolled_.grab_focus(); }
  void mark(Gtk::Widget& row, std::size_t place) const;
  void set_rows_height(int height);
  double height_in_sight();

  virtual void forget_records() = 0;
  virtual void sort_anew() {}  // ends what `keep_order` began
  virtual void rows_changed() = 0;
  virtual void bring_into_sight(std::size_t place) = 0;
  // Gives widgets to the rows in sight, after scrolling and after a new layout.
  virtual void place_rows() = 0;
  virtual void mark_rows() = 0;

  std::size_t count_ = 0, chosen_ = nowhere;
  std::size_t gap_ = 0;  // while none is chosen: the place of the row behind the one that went
  bool selectable_ = false, keeps_order_ = false;
  Gtk::Box body_{Gtk::Orientation::VERTICAL};
  Gtk::ScrolledWindow scrolled_;

 private:
  void notice(const char* css_class, const Text& text);
  void follow_scrolling();
  void follow_layout();
  // GTK looks anew at what lies under a pointer that rests, but only with the next event. That would be the next press,
  // which would go to the row that was there before, and be lost. This does so once the rows have their places.
  void find_pointer();
  // Where the last rows fit, the bar would go, and each row's buttons would move under a pointer that rests.
  void keep_bar(bool keep);

  double page_size_ = 0, upper_ = 0;  // of the last layout
  gint64 rests_until_ = 0;
  int most_height_ = 0;
  sigc::connection leaving_;  // the pointer also leaves a list that is on its way out
  Label notice_;
  Gtk::Popover menu_;
  sigc::slot<void()> menu_closed_;
  sigc::signal<void()> selected_;
};

// The records of a list. Where they have an `id`, the chosen one stays chosen when the list is filled again.
template <class Record, class Rows>
class Records : public Rows {
 public:
  // The rows, or `none`, or the error behind its prefix: a failed read never looks like an empty list.
  void fill(base::Result<std::vector<Record>> rows, const Text& none, const Text& failure = "Fehler: ") {
    if (!rows) return this->show_failure(failure + rows.error().text);
    sorted_.clear();
    this->gap_ = 0;
    if (rows->empty()) return this->show_notice(none);
    if constexpr (requires { std::less()(records_[0].id, records_[0].id); })
      if (std::exchange(this->keeps_order_, false)) put_in_old_order(*rows);
    std::swap(records_, *rows);
    std::size_t chosen = Rows::nowhere;
    if constexpr (requires { records_[0].id; })
      if (this->chosen_ < rows->size()) chosen = place_of((*rows)[this->chosen_].id);
    this->show_rows(records_.size(), chosen);
  }

  const std::vector<Record>& records() const { return records_; }
  // Whether it was filled with the same, also while it keeps an older order.
  bool shows(const std::vector<Record>& stored) const { return stored == (sorted_.empty() ? records_ : sorted_); }
  // Until the list is filled again; null where none is selected.
  const Record* selected() const { return this->chosen_ < records_.size() ? &records_[this->chosen_] : nullptr; }
  // Selects the record, such as the one that was just stored, and scrolls to it.
  template <class Id>
  void turn_to(const Id& id) {
    this->turn_to_place(place_of(id));
  }
  void turn_to_last() { this->turn_to_place(records_.size() - 1); }

 private:
  template <class Id>
  std::size_t place_of(const Id& id) const {
    const auto found = std::ranges::find_if(records_, [&](const Record& record) { return record.id == id; });
    return found == records_.end() ? Rows::nowhere : static_cast<std::size_t>(found - records_.begin());
  }
  void put_in_old_order(std::vector<Record>& rows) {
    std::map<decltype(Record::id), std::size_t> places;
    for (const Record& record : records_) places.emplace(record.id, places.size());
    const auto is_known = [&](const Record& record) { return places.contains(record.id); };
    if (std::cmp_less(std::ranges::count_if(rows, is_known), places.size())) this->rest();
    sorted_ = rows;
    const auto old_place = [&](const Record& record) {
      const auto place = places.find(record.id);
      return place == places.end() ? places.size() : place->second;
    };
    std::ranges::stable_sort(rows, {}, old_place);
    if (this->chosen_ < places.size())
      this->gap_ = std::ranges::lower_bound(rows, this->chosen_, {}, old_place) - rows.begin();
  }
  void sort_anew() override {
    if (sorted_.empty()) return;
    if constexpr (requires { records_[0].id; }) {
      const auto behind_gap = this->gap_ < records_.size() ? std::optional(records_[this->gap_].id) : std::nullopt;
      fill(std::exchange(sorted_, {}), {});
      this->gap_ = behind_gap ? place_of(*behind_gap) : records_.size();
    }
  }
  void forget_records() override {
    records_.clear();
    sorted_.clear();
  }

  std::vector<Record> records_;
  std::vector<Record> sorted_;  // while `records_` have kept an older order
};

}  // namespace ui::kit
