#pragma once

#include <functional>

#include "ui/kit/layout.h"

namespace ui::token_cell {

// Whether somebody has a synchronisation token, and the buttons to make, show and print it.
class TokenButtons : public Gtk::Box {
 public:
  TokenButtons(const sigc::slot<void()>& show_token, const sigc::slot<void()>& print_token, bool has_token = true);
  void show_whether(bool has_token);

 private:
  Gtk::Button &make_, &show_, &print_;
};

// The same in a RecordList, for a record with a `sync_token`.
template <class Record>
class TokenCell : public TokenButtons {
 public:
  using Work = std::function<void(const Record&)>;

  // The work gets a copy, since it may fill this cell with another record.
  TokenCell(const Work& show_token, const Work& print_token)
      : TokenButtons([this, show_token] { show_token(Record(record_)); },
                     [this, print_token] { print_token(Record(record_)); }) {}
  void show_record(const Record& record) {
    record_ = record;
    show_whether(record.sync_token.has_value());
  }

 private:
  Record record_;
};

}  // namespace ui::token_cell
