#include "ui/kit/record_list.h"

#include <cmath>
#include <numeric>

#include "ui/kit/extent.h"
#include "ui/kit/labels.h"
#include "ui/kit/speech.h"

namespace ui::kit {

RowList::RowList() {
  // The heading stays while the rows scroll up and down, and moves with them to the side.
  heading_.set_policy(Gtk::PolicyType::EXTERNAL, Gtk::PolicyType::NEVER);
  heading_.set_hadjustment(Gtk::Adjustment::create(0, 0, 0));
  scrolled_.get_hadjustment()->signal_value_changed().connect(sigc::track_object(
      [this] { heading_.get_hadjustment()->set_value(scrolled_.get_hadjustment()->get_value()); }, *this));
  titles_.add_css_class("record-titles");
  heading_.set_child(titles_);
  heading_.set_can_focus(false);  // else it holds the Tab key back from the rows
  heading_.set_visible(false);    // until there are rows, which give the columns their widths
  body_.prepend(heading_);
  scrolled_.set_child(sheet_);
}

void RowList::add_cells(const std::string& title, MakeCell make_cell, float alignment) {
  auto& label = make<Gtk::Label>(title);
  label.add_css_class("ispf-col-header");
  if (alignment > 0) label.add_css_class("figure");
  label.set_xalign(alignment);
  titles_.append(label);
  columns_.push_back({std::move(make_cell), Gtk::SizeGroup::create(Gtk::SizeGroup::Mode::HORIZONTAL)});
  columns_.back().width->add_widget(label);
  widest_.push_back(0);
}

Label& RowList::cell_text(int characters, float alignment) {
  Label& label = mono({}).one_line(characters);
  if (alignment > 0) label.add_css_class("figure");
  label.set_xalign(alignment);
  label.set_hexpand();
  label.set_has_tooltip();
  label.signal_query_tooltip().connect(
      [&label](int, int, bool, const Glib::RefPtr<Gtk::Tooltip>& tooltip) {
        tooltip->set_text(label.get_text());
        return label.get_layout()->is_ellipsized();
      },
      false);
  return label;
}

void RowList::rows_changed() {
  if (count_ == 0 && rows_.empty()) return;
  if (rows_.empty()) {
    heading_.set_visible();
    add_row();
    row_height_ = std::max(measured(*rows_[0], Gtk::Orientation::VERTICAL).least, 1);
  }
  const int height = static_cast<int>(count_) * row_height_;
  sheet_.set_size_request(-1, height);
  for (Row* row : rows_) row->place = nowhere;
  set_rows_height(height);
  const auto scroll = scrolled_.get_vadjustment();
  scroll->set_value(std::min(scroll->get_value(), scroll->get_upper() - scroll->get_page_size()));
  place_rows();
}

void RowList::bring_into_sight(std::size_t place) {
  const double top = static_cast<double>(place) * row_height_;
  scrolled_.get_vadjustment()->clamp_page(top, top + row_height_);
  place_rows();
}

void RowList::add_row() {
  auto& line = make<Row>();
  line.add_css_class("record-row");
  for (const Column& each : columns_) {
    Cell cell = each.make_cell(line.place);
    line.fills.push_back(std::move(cell.fill));
    Gtk::Box& width = row({cell.widget});
    width.set_hexpand(false);
    each.width->add_widget(width);
    line.append(width);
  }
  watch_row(line, line.place);
  sheet_.put(line, 0, 0);
  rows_.push_back(&line);
}

void RowList::place_rows() {
  if (rows_.empty()) return;
  // One more at each edge, for the keyboard to go on to.
  const auto first =
      static_cast<std::size_t>(std::max(0.0, scrolled_.get_vadjustment()->get_value() / row_height_ - 1));
  const auto on_screen = static_cast<std::size_t>(height_in_sight() / row_height_) + 4;
  while (rows_.size() < std::min(on_screen, count_)) add_row();
  for (Row* row : rows_)
    row->set_size_request(static_cast<int>(scrolled_.get_hadjustment()->get_page_size()), row_height_);
  // A record keeps its row for as long as it is in sight.
  for (std::size_t place = first; place < first + rows_.size(); ++place) show_in(*rows_[place % rows_.size()], place);
  mark_rows();
  keep_focus();
  size_columns();
  set_rows_height(static_cast<int>(count_) * row_height_);
}

void RowList::size_columns() {
  // A column wants to be as wide as the widest text that came by, so that nothing jumps from side to side while it
  // scrolls.
  std::vector<int> least;
  for (Gtk::Widget* title = titles_.get_first_child(); title; title = title->get_next_sibling()) {
    title->set_size_request(-1, -1);
    const Extent width = measured(*title, Gtk::Orientation::HORIZONTAL);
    int& widest = widest_[least.size()];
    widest = std::max(widest, width.natural);
    constexpr int still_readable = 110;
    least.push_back(std::max(width.least, std::min(widest, still_readable)));
  }
  // What is left over is shared out. What is lacking, the columns of long texts give up.
  const int room = static_cast<int>(scrolled_.get_hadjustment()->get_page_size());
  const int wanted = std::reduce(widest_.begin(), widest_.end()), needed = std::reduce(least.begin(), least.end());
  std::size_t place = 0;
  for (Gtk::Widget* title = titles_.get_first_child(); title; title = title->get_next_sibling(), ++place) {
    const int spare = widest_[place] - least[place];
    title->set_size_request(room >= wanted  ? widest_[place] + (room - wanted) / static_cast<int>(least.size())
                            : room > needed ? least[place] + spare * (room - needed) / (wanted - needed)
                                            : least[place],
                            -1);
  }
}

void RowList::show_in(Row& row, std::size_t place) {
  const bool there = place < count_;
  row.set_visible(there);
  if (row.place == place) return;
  row.place = there ? place : nowhere;
  if (!there) return;
  for (const auto& fill_cell : row.fills) fill_cell();
  sheet_.move(row, 0, static_cast<double>(place) * row_height_);
}

void RowList::mark_rows() {
  for (Row* row : rows_) mark(*row, row->place);
}

void RowList::keep_focus() {
  Gtk::Widget* focus = get_root() ? get_root()->get_focus() : nullptr;
  if (!focus || count_ == 0) return;
  const auto holder =
      std::find_if(rows_.begin(), rows_.end(), [&](Row* row) { return focus == row || focus->is_ancestor(*row); });
  if (holder == rows_.end() || (*holder)->place == chosen_) return;
  if (selectable_) return hold_keyboard();

  // Where the chosen record is gone or out of sight, the keyboard goes to the next one that can be seen.
  const auto scroll = scrolled_.get_vadjustment();
  const auto top = static_cast<std::size_t>(std::ceil(scroll->get_value() / row_height_));
  const auto whole_rows = std::max<std::size_t>(1, static_cast<std::size_t>(scroll->get_page_size() / row_height_));
  const std::size_t wanted = chosen_ == nowhere ? (*holder)->place : chosen_;
  const std::size_t place = std::min(std::clamp(wanted, top, top + whole_rows - 1), count_ - 1);
  Row& row = *rows_[place % rows_.size()];
  if (chosen_ == nowhere) speech::say(row, speech::text_in(row));  // else only the button would be said, as before
  if (&row != *holder) utils::focus_in_place(row);
  choose(place);
}

}  // namespace ui::kit
