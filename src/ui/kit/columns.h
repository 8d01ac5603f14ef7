#pragma once

#include <string>
#include <utility>
#include <vector>

#include "ui/kit/layout.h"

namespace ui::kit {

// A table of which no word may be cut off: its texts wrap within their columns, so its rows are cards.
//   const Columns columns{{"Name", 26}, {"Notiz", 30}};   columns.titles()   columns.cells({name, note})
class Columns {
 public:
  // Titles, and widths in characters. The last column also takes the width that is left.
  Columns(std::initializer_list<std::pair<const char*, int>> columns) : columns_(columns) {}

  // To stand above a CardList, or above the rows themselves.
  Gtk::Widget& titles_of_list() const;
  Gtk::Widget& titles() const;
  Gtk::Box& cells(const std::vector<Text>& texts) const;

 private:
  std::vector<std::pair<const char*, int>> columns_;
};

}  // namespace ui::kit
