#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "ui/kit/layout.h"

namespace ui::kit {

// Whether a drag, a drop-down or a menu would suffer from rows that go.
bool is_busy(const Gtk::Widget& sheet);

// Lets a sheet look again by itself while it is open, since others work on the same records. Here `list_` is the
// CardList, the grid or the box that is drawn anew:
//
//   KeepUp keep_up_{list_, on(&PlanPage::look_again)};   // a member, declared after the list
//
//   void look_again() {
//     auto rows = read();
//     if (rows != list_.records()) keep_up_.show_news([&] { list_.fill(rows); });
//   }
//
// `look_again` is called every ten seconds while the sheet is in sight, but not while something is dragged or a
// drop-down or menu is open. Where it reads on a worker, it calls `show_news` when the reading is back. Change what the
// page remembers of its rows within the function that draws: if somebody has begun to drag meanwhile, it is not called,
// and the next look finds the news again.
class KeepUp : public sigc::trackable {
 public:
  using Draw = std::function<void()>;

  KeepUp(Gtk::Widget& sheet, sigc::slot<void()> look);

  // For what others did. The keyboard stays on the same button of the same row. Where rows have moved, clicks on rows
  // do nothing for two seconds: they are meant for what was there before.
  void show_news(const Draw& draw);
  // The same for what was done on the page itself, where that may move rows. It is shown at once, whatever is open, and
  // clicks on rows do nothing for 0.7 seconds only, unless what others did comes with it.
  void show_change(const Draw& draw);

  // For what was done on the page itself and moves no row. The keyboard stays in the same way, and clicks work on.
  // Where its button can no longer be pressed, the keyboard rests on the box around it, which a screen reader says by
  // the name that `speech::name` gave it; Tab goes on from there. Where its row is gone or out of sight, it rests on
  // the sheet; in a list of cards, Tab then leads to the row behind it.
  void redraw(const Draw& draw);

 private:
  using Top = std::pair<std::string, double>;  // of a row, by its name
  using Tops = std::vector<Top>;

  void show(const Draw& draw, bool is_own);
  void note_moves();
  Tops tops() const;
  gint64 time_to_notice() const;
  bool have_others_changed(const Tops& rows) const;

  Gtk::Widget& sheet_;
  std::string worked_on_;  // the row that was pressed last, or had the keyboard
  Tops before_;            // the latest change
  bool is_new_ = false, is_own_ = false;
  gint64 rests_until_ = 0;  // clicks on rows
};

}  // namespace ui::kit
