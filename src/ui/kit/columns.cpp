#include "ui/kit/columns.h"

namespace ui::kit {
namespace {

// As wide as its column, whatever it says: a label would rather grow than wrap, and push its neighbours aside.
class Cell : public Label {
 public:
  Cell(const Text& content, int characters) : Label(content), characters_(characters) {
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

  int characters_;
};

}  // namespace

Gtk::Widget& Columns::titles_of_list() const { return styled(column({titles()}), "card-titles"); }

Gtk::Widget& Columns::titles() const {
  std::vector<Text> names;
  for (const auto& [title, width] : columns_) names.push_back(title);
  Gtk::Box& line = cells(names);
  for (Gtk::Widget* cell = line.get_first_child(); cell; cell = cell->get_next_sibling())
    cell->set_css_classes({"ispf-col-header"});
  return line;
}

Gtk::Box& Columns::cells(const std::vector<Text>& texts) const {
  Gtk::Box& line = row({});
  for (std::size_t place = 0; place < texts.size(); ++place) {
    Label& cell = *Gtk::make_managed<Cell>(texts[place], columns_.at(place).second);
    cell.set_hexpand(place + 1 == texts.size());
    line.append(at_top(cell));
  }
  return line;
}

}  // namespace ui::kit
