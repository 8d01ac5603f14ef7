#include "ui/kit/columns.h"

namespace ui::kit {
namespace {

// As wide as its column, whatever it says: a label would rather grow than wrap, and push its neighbours aside.
class Cell : public Label {
 public:
  Cell(const Text& content, int characters, std::shared_ptr<sigc::signal<void(int)>> laid_out)
      : Label(content), characters_(characters), laid_out_(std::move(laid_out)) {
    add_css_class("ispf-data-row");
  }

 private:
  void measure_vfunc(Gtk::Orientation orientation, int for_size, int& least, int& natural, int& least_baseline,
                     int& natural_baseline) const override {
    const auto context = const_cast<Cell*>(this)->get_pango_context();
    const int letter = context->get_metrics(context->get_font_description()).get_approximate_char_width();
    const int width = PANGO_PIXELS_CEIL(letter * characters_) + 1;
    if (orientation == Gtk::Orientation::VERTICAL)
      return Gtk::Label::measure_vfunc(orientation, for_size < 0 ? width : for_size, least, natural, least_baseline,
                                       natural_baseline);
    least = natural = width;
    least_baseline = natural_baseline = -1;
  }

  void size_allocate_vfunc(int width, int height, int baseline) override {
    Gtk::Label::size_allocate_vfunc(width, height, baseline);
    if (laid_out_) laid_out_->emit(get_parent()->get_width());
  }

  int characters_;
  std::shared_ptr<sigc::signal<void(int)>> laid_out_;  // with the width of the whole line
};

}  // namespace

// Rows leave a part of the width to their buttons and to the list's scroll bar, so the titles do, too.
Gtk::Widget& Columns::titles_of_list() const {
  Gtk::Widget& names = titles();
  Gtk::Box& whole = column({names});
  const auto follow = [&names, &whole](int row) {
    const int beside = whole.get_width() - row;
    if (beside < 0 || beside == names.get_margin_end()) return;
    const auto leave_free = [&names, beside] { names.set_margin_end(beside); };
    Glib::signal_idle().connect_once(sigc::track_object(leave_free, names), Glib::PRIORITY_HIGH);
  };
  row_laid_out_->connect(sigc::track_object(follow, names, whole));
  return styled(whole, "card-titles");
}

Gtk::Widget& Columns::titles() const {
  std::vector<Text> names;
  for (const Column& column : columns_) names.push_back(column.title);
  Gtk::Box& made = line(names, nullptr);
  for (Gtk::Widget* cell = made.get_first_child(); cell; cell = cell->get_next_sibling())
    cell->set_css_classes({"ispf-col-header"});
  return made;
}

Gtk::Box& Columns::cells(const std::vector<Text>& texts) const { return line(texts, row_laid_out_); }

Gtk::Box& Columns::line(const std::vector<Text>& texts, LaidOut laid_out) const {
  Gtk::Box& made = row({});
  for (std::size_t place = 0; place < texts.size(); ++place) {
    const Column& column = columns_.at(place);
    Label& cell = *Gtk::make_managed<Cell>(texts[place], column.characters, std::exchange(laid_out, nullptr));
    cell.set_hexpand(column.grows);
    made.append(at_top(cell));
  }
  return made;
}

}  // namespace ui::kit
