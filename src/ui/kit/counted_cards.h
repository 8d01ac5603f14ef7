#pragma once

#include <functional>
#include <utility>

#include "ui/kit/card_list.h"

namespace ui::kit {

// Cards for more records than can be read at once: it knows only their number, and asks for each by its place.
class CountedCards : public Cards {
 public:
  explicit CountedCards(std::function<Item(std::size_t place)> card) : card_(std::move(card)) {}

  void fill(std::size_t count) { show_rows(count, nowhere); }
  void turn_to(std::size_t place) { turn_to_place(place); }

 private:
  Item make_card(std::size_t place) override { return card_(place); }
  void forget_records() override {}

  std::function<Item(std::size_t)> card_;
};

}  // namespace ui::kit
