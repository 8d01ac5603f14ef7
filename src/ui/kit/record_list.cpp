#include "ui/kit/record_list.h"

#include <cmath>

namespace ui::record_list {

RowList::RowList() : Gtk::Box(Gtk::Orientation::VERTICAL) {
  notice_.set_halign(Gtk::Align::START);
  notice_.set_wrap();
  notice_.set_margin(4);
  notice_.set_visible(false);

  // The heading stays while the rows scroll up and down, and moves with them to the side.
  heading_.set_policy(Gtk::PolicyType::EXTERNAL, Gtk::PolicyType::NEVER);
  heading_.set_hadjustment(scrolled_.get_hadjustment());
  heading_.set_child(titles_);
  heading_.set_can_focus(false);  // else it holds the Tab key back from the rows

  scrolled_.set_child(sheet_);
  scrolled_.set_expand();
  scrolled_.get_vadjustment()->signal_value_changed().connect(sigc::mem_fun(*this, &RowList::follow_scrolling));
  for (const auto& scroll : {scrolled_.get_hadjustment(), scrolled_.get_vadjustment()})
    scroll->signal_changed().connect(sigc::track_object(
        [this] {
          Glib::signal_idle().connect_once(sigc::mem_fun(*this, &RowList::follow_layout), Glib::PRIORITY_HIGH_IDLE);
        },
        *this));

  append(notice_);
  append(heading_);
  append(scrolled_);
}

void keep_small(Gtk::Label& label) {
  label.set_single_line_mode();
  label.set_ellipsize(Pango::EllipsizeMode::END);
  label.set_max_width_chars(50);
}

void RowList::show_notice(const std::string& text, const std::string& css_class) {
  refill(0, nowhere);
  notice_.set_css_classes({css_class});
  notice_.set_text(text);
  notice_.set_visible();
  heading_.set_visible(false);
  scrolled_.set_visible(false);
}

void RowList::add_title(const std::string& title) {
  auto& label = *Gtk::make_managed<Gtk::Label>(title);
  label.add_css_class("ispf-col-header");
  label.set_xalign(0);
  titles_.append(label);
  widths_.push_back(Gtk::SizeGroup::create(Gtk::SizeGroup::Mode::HORIZONTAL));
  widths_.back()->add_widget(label);
}

void RowList::refill(std::size_t count, std::size_t chosen, bool in_sight) {
  notice_.set_visible(false);
  heading_.set_visible();
  scrolled_.set_visible();

  if (rows_.empty()) add_row();
  rows_[0]->set_visible();
  int natural = 0, baseline = 0;
  rows_[0]->measure(Gtk::Orientation::VERTICAL, -1, row_height_, natural, baseline, baseline);
  row_height_ = std::max(row_height_, 1);
  count_ = count;
  sheet_.set_size_request(-1, static_cast<int>(count) * row_height_);
  for (Row* row : rows_) row->place = nowhere;
  chosen_ = chosen;
  const auto scroll = scrolled_.get_vadjustment();
  scroll->set_upper(std::max(static_cast<double>(count) * row_height_, scroll->get_page_size()));
  scroll->set_value(std::min(scroll->get_value(), scroll->get_upper() - scroll->get_page_size()));
  const double top = static_cast<double>(chosen) * row_height_;
  if (in_sight) scroll->clamp_page(top, top + row_height_);
  place_rows();
}

void RowList::add_row() {
  auto& row = *Gtk::make_managed<Row>();
  row.add_css_class("record-row");
  row.cells = make_cells();
  for (std::size_t column = 0; column < row.cells.size(); ++column) {
    auto& width = *Gtk::make_managed<Gtk::Box>();
    width.append(*row.cells[column]);
    widths_[column]->add_widget(width);
    row.append(width);
  }
  const auto focus = Gtk::EventControllerFocus::create();
  focus->signal_enter().connect([this, &row] { choose(row.place); });
  row.add_controller(focus);
  sheet_.put(row, 0, 0);
  rows_.push_back(&row);
}

void RowList::follow_scrolling() {
  // Laying out a window may scroll, too. Rows must not change just then; `follow_layout` comes right after.
  const auto scroll = scrolled_.get_vadjustment();
  if (scroll->get_page_size() == page_size_ && scroll->get_upper() == upper_) place_rows();
}

void RowList::follow_layout() {
  page_size_ = scrolled_.get_vadjustment()->get_page_size();
  upper_ = scrolled_.get_vadjustment()->get_upper();
  place_rows();
}

void RowList::place_rows() {
  if (rows_.empty()) return;
  const auto scroll = scrolled_.get_vadjustment();
  const auto first = static_cast<std::size_t>(scroll->get_value() / row_height_);
  // A list that was never laid out is at most as high as its window.
  const auto* window = dynamic_cast<Gtk::Widget*>(get_root());
  const double height = page_size_ == 0 && window ? window->get_height() : scroll->get_page_size();
  const auto on_screen = static_cast<std::size_t>(height / row_height_) + 2;
  while (rows_.size() < on_screen) add_row();
  for (Row* row : rows_)
    row->set_size_request(static_cast<int>(scrolled_.get_hadjustment()->get_page_size()), row_height_);
  // A record keeps its row for as long as it is in sight.
  for (std::size_t place = first; place < first + rows_.size(); ++place) show_in(*rows_[place % rows_.size()], place);
  choose(chosen_);
  keep_focus();
  // A column is as wide as the widest text that came by, so that nothing jumps from side to side while it scrolls.
  for (Gtk::Widget* title = titles_.get_first_child(); title; title = title->get_next_sibling()) {
    int width = 0, natural = 0, baseline = 0;
    title->measure(Gtk::Orientation::HORIZONTAL, -1, width, natural, baseline, baseline);
    title->set_size_request(natural, -1);
  }
}

void RowList::show_in(Row& row, std::size_t place) {
  const bool there = place < count_;
  row.set_visible(there);
  if (row.place == place) return;
  row.place = there ? place : nowhere;
  if (!there) return;
  fill_cells(row);
  sheet_.move(row, 0, static_cast<double>(place) * row_height_);
}

void RowList::choose(std::size_t place) {
  chosen_ = place;
  for (Row* row : rows_) {
    if (row->place == chosen_ && chosen_ != nowhere)
      row->set_state_flags(Gtk::StateFlags::SELECTED, false);
    else
      row->unset_state_flags(Gtk::StateFlags::SELECTED);
  }
}

void RowList::keep_focus() {
  Gtk::Widget* focus = get_root() ? get_root()->get_focus() : nullptr;
  if (!focus || count_ == 0) return;
  const auto holder = std::find_if(rows_.begin(), rows_.end(), [&](Row* row) { return focus->is_ancestor(*row); });
  if (holder == rows_.end() || (*holder)->place == chosen_) return;

  // Where the chosen record is gone or out of sight, the keyboard goes to the next one that can be seen.
  const auto scroll = scrolled_.get_vadjustment();
  const auto top = static_cast<std::size_t>(std::ceil(scroll->get_value() / row_height_));
  const auto whole_rows = std::max<std::size_t>(1, static_cast<std::size_t>(scroll->get_page_size() / row_height_));
  const std::size_t wanted = chosen_ == nowhere ? (*holder)->place : chosen_;
  const std::size_t place = std::min(std::clamp(wanted, top, top + whole_rows - 1), count_ - 1);
  Row& row = *rows_[place % rows_.size()];
  if (&row != *holder) row.child_focus(Gtk::DirectionType::TAB_FORWARD);
  choose(place);
}

}  // namespace ui::record_list
