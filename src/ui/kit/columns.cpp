#include "ui/kit/columns.h"

namespace ui::kit {
namespace {

// Through Pango itself: the C++ `get_metrics` never frees what it returns.
int letter_width(Pango::Context& context) {
  PangoFontMetrics* metrics = pango_context_get_metrics(context.gobj(), nullptr, nullptr);
  const int width = pango_font_metrics_get_approximate_char_width(metrics);
  pango_font_metrics_unref(metrics);
  return width;
}

// As wide as its column, whatever it says: a label would rather grow than wrap, and push its neighbours aside.
class Cell : public Label {
 public:
  Cell(const Text& content, const Columns::Column& column, std::shared_ptr<sigc::signal<void(int)>> laid_out)
      : Label(content), column_(column), laid_out_(std::move(laid_out)) {
    add_css_class("ispf-data-row");
    set_hexpand(column.grows);
  }

 private:
  void measure_vfunc(Gtk::Orientation orientation, int for_size, int& least, int& natural, int& least_baseline,
                     int& natural_baseline) const override {
    const int letter = letter_width(*const_cast<Cell*>(this)->get_pango_context());
    const int width = PANGO_PIXELS_CEIL(letter * column_.characters + letter / 2);  // letters stand on whole pixels
    if (orientation == Gtk::Orientation::VERTICAL)
      return Gtk::Label::measure_vfunc(orientation, for_size < 0 ? width : for_size, least, natural, least_baseline,
                                       natural_baseline);
    natural = width;
    least = column_.grows ? width * 3 / 4 : width;
    least_baseline = natural_baseline = -1;
  }

  void size_allocate_vfunc(int width, int height, int baseline) override {
    Gtk::Label::size_allocate_vfunc(width, height, baseline);
    if (laid_out_) laid_out_->emit(get_parent()->get_width());
  }

  const Columns::Column column_;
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
  for (std::size_t place = 0; place < texts.size(); ++place)
    made.append(at_top(*Gtk::make_managed<Cell>(texts[place], columns_.at(place), std::exchange(laid_out, nullptr))));
  return made;
}

}  // namespace ui::kit
