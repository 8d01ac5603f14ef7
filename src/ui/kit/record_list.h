#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <gtkmm.h>

#include "ui/kit/labels.h"

// Lists of records in columns, for pages that may have thousands of them.
namespace ui::record_list {

// Rows of one height under a heading, of which only those on the screen exist: a row that scrolls out of sight shows
// the next record that comes into it. A Gtk::ColumnView keeps two hundred rows of widgets, and to fill those takes
// longer than a person waits for the next letter in a search field.
class RowList : public Gtk::Box {
 public:
  // A line of text in place of the rows.
  void show_notice(const std::string& text, const std::string& css_class = "ispf-data-row");
  void scroll_to_top() { scrolled_.get_vadjustment()->set_value(0); }

 protected:
  static constexpr std::size_t nowhere = static_cast<std::size_t>(-1);

  struct Row : Gtk::Box {
    std::size_t place = nowhere;  // of the record that it shows
    std::vector<Gtk::Widget*> cells;
  };

  RowList();
  void add_title(const std::string& title);
  // Shows other records. `chosen` is the place where the chosen one stands now; it may ask to be seen.
  void refill(std::size_t count, std::size_t chosen, bool in_sight = false);
  // The record on whose row somebody works. The keyboard focus stays with it.
  std::size_t chosen() const { return chosen_; }

  virtual std::vector<Gtk::Widget*> make_cells() = 0;
  virtual void fill_cells(const Row& row) = 0;

 private:
  void add_row();
  void follow_scrolling();
  void follow_layout();
  void place_rows();
  void show_in(Row& row, std::size_t place);
  void choose(std::size_t place);
  void keep_focus();

  std::size_t count_ = 0, chosen_ = nowhere;
  int row_height_ = 1;
  double page_size_ = 0, upper_ = 0;  // of the last layout
  std::vector<Row*> rows_;
  std::vector<Glib::RefPtr<Gtk::SizeGroup>> widths_;
  Gtk::Label notice_;
  Gtk::Box titles_;
  Gtk::Fixed sheet_;
  Gtk::ScrolledWindow heading_, scrolled_;
};

// For the labels in cells: whatever was pasted into a record, its row is as high as the others, and the next column
// stays on the screen.
void keep_small(Gtk::Label& label);

// A text that can be selected and copied.
template <class Record>
class TextCell : public Gtk::Label {
 public:
  explicit TextCell(std::string Record::*text) : text_(text) {
    add_css_class("ispf-data-row");
    set_xalign(0);
    keep_small(*this);
    utils::mache_kopierbar(*this);
  }
  void show_record(const Record& record) { set_text(record.*text_); }

 private:
  std::string Record::*text_;
};

// The list for one kind of record, which has an `id`. Pages fill it again after every change: it keeps its place and
// the chosen record, or turns to the one that was just stored.
template <class Record>
class RecordList : public RowList {
 public:
  // A cell is a widget with `show_record(const Record&)`. Each row makes its own from these arguments.
  template <class Cell, class... Arguments>
  void add_column(const std::string& title, const Arguments&... arguments) {
    add_title(title);
    columns_.push_back({[arguments...]() -> Gtk::Widget* { return Gtk::make_managed<Cell>(arguments...); },
                        [](Gtk::Widget& cell, const Record& record) { static_cast<Cell&>(cell).show_record(record); }});
  }

  void show_records(std::vector<Record> records, std::optional<std::int64_t> stored = {}) {
    const auto id = stored || chosen() >= records_.size() ? stored : std::optional<std::int64_t>(records_[chosen()].id);
    records_ = std::move(records);
    const auto found =
        std::find_if(records_.begin(), records_.end(), [&](const Record& record) { return record.id == id; });
    const bool there = found != records_.end();
    refill(records_.size(), there ? static_cast<std::size_t>(found - records_.begin()) : nowhere, stored && there);
  }

 private:
  struct Column {
    std::function<Gtk::Widget*()> make;
    std::function<void(Gtk::Widget&, const Record&)> fill;
  };

  std::vector<Gtk::Widget*> make_cells() override {
    std::vector<Gtk::Widget*> cells;
    for (const Column& column : columns_) cells.push_back(column.make());
    return cells;
  }
  void fill_cells(const Row& row) override {
    for (std::size_t column = 0; column < columns_.size(); ++column)
      columns_[column].fill(*row.cells[column], records_[row.place]);
  }

  std::vector<Column> columns_;
  std::vector<Record> records_;
};

}  // namespace ui::record_list
