#pragma once

#include <functional>
#include <utility>

#include "ui/kit/card_list.h"

namespace ui::kit {

// Cards for more records than can be read at once: it knows only their number, and asks for each by its place.
class CountedCards : public Cards {
 public:
  explicit CountedCards(std::function<Item(std::size_t place)> card) : card_(std::move(card)) {}

  // The list stays where it was scrolled to. `top` is the place where the card of `open` stands now.
  void fill(std::size_t count, std::size_t top) {
    topmost_ = top;
    show_rows(count, nowhere);
  }
  // The card of that place comes to stand at the top, however little follows it.
  void open(std::size_t count, std::size_t top) {
    show_rows(0, nowhere);
    topmost_ = top;
    show_rows(count, top);
  }

 private:
  Item make_card(std::size_t place) override { return card_(place); }
  void forget_records() override {}

  std::function<Item(std::size_t)> card_;
};

}  // namespace ui::kit
