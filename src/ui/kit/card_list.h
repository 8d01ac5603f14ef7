#pragma once

#include <deque>
#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "ui/kit/list.h"

namespace ui::kit {

// Cards of any height below each other, of which only those on the screen exist. Above and below them is as much empty
// room as the others took when they were last seen, or are guessed to take.
class Cards : public List {
 public:
  // Whether any of the card around the widget can be seen.
  bool is_in_sight(const Gtk::Widget& in_card) const;
  // From the list itself, Tab leads to the first of these rows that is still there, else to the first in sight.
  void lead_on_to(std::set<std::string> rows) { next_rows_ = std::move(rows); }

 protected:
  Cards();
  ~Cards() override;
  virtual Item make_card(std::size_t place) = 0;

  // A card that can stand at the upper edge however little follows it, and stays there until somebody scrolls.
  std::size_t topmost_ = nowhere;

 private:
  struct Card : Gtk::Box {
    std::size_t place = nowhere;
  };

  void rows_changed() override;
  void bring_into_sight(std::size_t place) override;
  void place_rows() override;
  void mark_rows() override;
  void place_from(std::size_t anchor, double hidden);
  void remove_cards(std::size_t keep_from, std::size_t keep_to);
  int show_card(std::size_t place);
  int height_of(std::size_t from, std::size_t to) const;
  bool is_in_sight(std::size_t place) const;
  int room_below() const;  // the last card

  std::deque<Card*> cards_;   // of neighbouring records
  std::vector<int> heights_;  // of all; 0 where it was never seen
  int usual_height_ = 0;
  std::size_t awaited_ = nowhere;  // to be brought into sight once the list has its size
  bool placing_ = false, stands_at_top_ = false;
  double placed_page_ = 0;  // the height in sight when cards were last placed
  gint64 rests_since_ = 0;  // the keyboard, on the list itself
  std::set<std::string> next_rows_;
  sigc::connection resting_;  // the keyboard also leaves a list that is on its way out
  Gtk::Box sheet_{Gtk::Orientation::VERTICAL}, above_, below_;
};

// A list whose rows are whatever a function makes of a record:
//   CardList<Task> tasks_{on(&TasksPage::card)};   with   Item card(const Task& task) { return row({…}); }
// A card comes and goes with scrolling, so it keeps nothing of its own; its handlers take copies, and may refill.
template <class Record>
class CardList : public Records<Record, Cards> {
 public:
  explicit CardList(std::function<Item(const Record&)> card) : card_(std::move(card)) {}

 private:
  Item make_card(std::size_t place) override {
    const Record& record = this->records()[place];
    if constexpr (requires { std::to_string(record.id); }) return known_as(card_(record), std::to_string(record.id));
    return card_(record);
  }

  std::function<Item(const Record&)> card_;
};

}  // namespace ui::kit
