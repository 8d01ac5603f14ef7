#pragma once

#include <memory>
#include <vector>

#include "ui/kit/layout.h"

namespace ui::kit {

// A table of which no word may be cut off: its texts wrap within their columns, so its rows are cards.
//   const Columns columns{{"Name", 26}, {"Notiz", 30}};   columns.titles()   columns.cells({name, note})
class Columns {
 public:
  // Columns that grow share the width that is left, and give up to a quarter of theirs where it is short: unless told
  // otherwise, those with room for more than date and time.
  struct Column {
    const char* title;
    int characters;  // the usual width
    bool grows = characters > 16;
  };
  Columns(std::initializer_list<Column> columns) : columns_(columns) {}

  // To stand above a CardList, or above the rows themselves.
  Gtk::Widget& titles_of_list() const;
  Gtk::Widget& titles() const;
  Gtk::Box& cells(const std::vector<Text>& texts) const;

 private:
  using LaidOut = std::shared_ptr<sigc::signal<void(int width)>>;
  Gtk::Box& line(const std::vector<Text>& texts, LaidOut laid_out) const;

  std::vector<Column> columns_;
  LaidOut row_laid_out_ = std::make_shared<sigc::signal<void(int)>>();
};

}  // namespace ui::kit
