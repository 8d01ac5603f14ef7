#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ui/kit/list.h"
#include "ui/kit/page.h"

namespace ui::kit {

// Rows of one height under a heading, of which only those on the screen exist: a row that scrolls out of sight shows
// the next record that comes into it. A Gtk::ColumnView keeps two hundred rows of widgets, and to fill those takes
// longer than a person waits for the next letter in a search field.
class RowList : public List {
 protected:
  // One row's cell of a column, and how it comes to show the record at the row's place.
  struct Cell {
    Gtk::Widget& widget;
    std::function<void()> fill;
  };
  using MakeCell = std::function<Cell(const std::size_t& place)>;

  RowList();
  void add_cells(const std::string& title, MakeCell make_cell, float alignment = 0);
  Gtk::Label& last_title() { return static_cast<Gtk::Label&>(*titles_.get_last_child()); }
  static Label& cell_text(int characters, float alignment);

 private:
  struct Row : Gtk::Box {
    std::size_t place = nowhere;  // of the record that it shows
    std::vector<std::function<void()>> fills;
  };
  struct Column {
    MakeCell make_cell;
    Glib::RefPtr<Gtk::SizeGroup> width;
  };

  void rows_changed() override;
  void bring_into_sight(std::size_t place) override;
  void place_rows() override;
  void mark_rows() override;
  void add_row();
  void show_in(Row& row, std::size_t place);
  void size_columns();
  void keep_focus();

  int row_height_ = 1;
  std::vector<Column> columns_;
  std::vector<int> widest_;  // of each column
  std::vector<Row*> rows_;
  Gtk::Box titles_;
  Gtk::Fixed sheet_;
  Gtk::ScrolledWindow heading_;
};

// A table. Its columns come from functions or members of the record:
//   list_.add_text("NAME", &Payer::name);
//   list_.add_text("STATUS", [](const Invoice& invoice) { return tag(color_of(invoice), as_str(invoice.status)); });
// What a handler gets is a copy, so it may fill the list again.
template <class Record>
class RecordList : public Records<Record, RowList> {
 public:
  using Shown = std::function<Text(const Record&)>;
  using Work = std::function<void(const Record&)>;
  struct Action {
    // Without a condition, it is offered for every record.
    Action(std::string name, Work task, std::function<bool(const Record&)> condition = nullptr,
           std::string explanation = {})
        : text(std::move(name)),
          work(std::move(task)),
          offered(std::move(condition)),
          tooltip(std::move(explanation)) {}
    std::string text;
    Work work;
    std::function<bool(const Record&)> offered;
    std::string tooltip;
  };

  // One line of at most that many characters; a longer text is whole in its tooltip. `cut` says what of it goes: not
  // the end where that tells two apart.
  void add_text(const std::string& title, Shown shown, int characters = 50,
                Pango::EllipsizeMode cut = Pango::EllipsizeMode::END) {
    add_label(title, std::move(shown), characters, 0, cut);
  }
  void add_number(const std::string& title, Shown shown) { add_label(title, std::move(shown), 20, 1); }

  // A link that opens the row menu.
  void add_menu(const std::string& title, Shown shown, std::vector<Action> actions) {
    add_pressed(title, std::move(shown), [this, actions](Gtk::Widget& at, Record record) {
      std::vector<MenuEntry> entries;
      for (const Action& action : actions)
        if (!action.offered || action.offered(record))
          entries.push_back({action.text, [work = action.work, record] { work(record); }, action.tooltip});
      this->open_menu(at, entries);
    });
  }
  void add_buttons(const std::string& title, std::vector<Action> actions) {
    this->add_cells(title, [this, actions](const std::size_t& place) {
      Items buttons;
      for (const Action& action : actions)
        buttons.push_back(with_tooltip(
            button(action.text, [this, &place, work = action.work] { work(Record(at(place))); }), action.tooltip));
      return Cell{row(buttons, Gap::tight), [this, &place, actions, buttons] {
                    for (std::size_t each = 0; each < actions.size(); ++each)
                      buttons[each].widget->set_visible(!actions[each].offered || actions[each].offered(at(place)));
                  }};
    });
  }
  // Any other cell is a widget with `show_record(const Record&)`. Each row makes its own from these arguments.
  template <class Widget, class... Arguments>
  void add_column(const std::string& title, const Arguments&... arguments) {
    this->add_cells(title, [this, arguments...](const std::size_t& place) {
      Widget& widget = make<Widget>(arguments...);
      return Cell{widget, [this, &place, &widget] { widget.show_record(at(place)); }};
    });
  }

 private:
  using Cell = RowList::Cell;

  const Record& at(std::size_t place) const { return this->records()[place]; }

  void add_label(const std::string& title, Shown shown, int characters, float alignment,
                 Pango::EllipsizeMode cut = Pango::EllipsizeMode::END) {
    const auto make_cell = [=, this](const std::size_t& place) {
      Label& label = this->cell_text(characters, alignment);
      label.set_ellipsize(cut);
      return Cell{label, [this, &place, &label, shown] { label.set(shown(at(place))); }};
    };
    this->add_cells(title, make_cell, alignment);
  }

  void add_pressed(const std::string& title, Shown shown, std::function<void(Gtk::Widget&, Record)> pressed) {
    this->add_cells(title, [=, this](const std::size_t& place) {
      Gtk::Button& made = link_button({}, {});
      made.signal_clicked().connect([this, &place, &made, pressed] { pressed(made, at(place)); });
      return Cell{made, [this, &place, &made, shown] { static_cast<Label*>(made.get_child())->set(shown(at(place))); }};
    });
  }
};

}  // namespace ui::kit
