#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "ui/kit/record_list.h"

namespace ui::kit {

// A table that a click on a title sorts by that column, and a second click the other way round.
template <class Record>
class SortedList : public RecordList<Record> {
 public:
  // For the column that was added last. The key is a member of the record or a function of it.
  template <class Key>
  void sortable_by(Key key) {
    Gtk::Label& title = this->last_title();
    const auto click = Gtk::GestureClick::create();
    click->signal_released().connect([this, key, &title](int press, double, double) {
      if (press > 1) return;  // else a double click would turn the order round at once
      sort_by(title, [key](const Record& a, const Record& b) { return std::invoke(key, a) < std::invoke(key, b); });
    });
    title.add_controller(click);
    title.set_cursor("pointer");
  }

  void fill(std::vector<Record> rows, const Text& none) {
    if (before_)
      std::ranges::stable_sort(rows,
                               [&](const Record& a, const Record& b) { return down_ ? before_(b, a) : before_(a, b); });
    RecordList<Record>::fill(std::move(rows), none);
  }

 private:
  using Before = std::function<bool(const Record&, const Record&)>;

  void sort_by(Gtk::Label& title, Before before) {
    if (title_) title_->set_text(plain_title_);
    down_ = title_ == &title && !down_;
    title_ = &title;
    plain_title_ = title.get_text();
    title.set_text(plain_title_ + (down_ ? " ▼" : " ▲"));
    before_ = std::move(before);
    fill(this->records(), {});
  }

  Before before_;
  bool down_ = false;
  Gtk::Label* title_ = nullptr;
  Glib::ustring plain_title_;
};

}  // namespace ui::kit
