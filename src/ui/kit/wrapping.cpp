#include <algorithm>

#include "ui/kit/extent.h"
#include "ui/kit/layout.h"
#include "ui/kit/list.h"

namespace ui::kit {
namespace {

// Each gets its least size and up to its natural one; what is left is shared by those that expand.
std::vector<int> shared(int room, const std::vector<Extent>& extents, int gap) {
  std::vector<GtkRequestedSize> sizes;
  room += gap;
  for (const Extent& extent : extents) {
    sizes.push_back({nullptr, extent.least, extent.natural});
    room -= extent.least + gap;
  }
  room = gtk_distribute_natural_allocation(std::max(room, 0), static_cast<guint>(sizes.size()), sizes.data());
  auto expanding = static_cast<int>(std::ranges::count(extents, true, &Extent::expands));
  std::vector<int> shares;
  for (std::size_t each = 0; each < sizes.size(); ++each) {
    const int share = extents[each].expands ? room / expanding-- : 0;
    shares.push_back(sizes[each].minimum_size + share);
    room -= share;
  }
  return shares;
}

// A row as GTK lays it out, but with another line below it where even the least widths have no room in one.
class WrappingLayout : public Gtk::LayoutManager {
 public:
  explicit WrappingLayout(int gap) : gap_(gap) {}

 private:
  struct Line {
    std::vector<Gtk::Widget*> widgets;
    std::vector<int> widths;
    Extent height;
  };

  std::vector<Line> lines_of(const Gtk::Widget& row, int room) const {
    std::vector<Line> lines;
    std::vector<Extent> widths;
    int taken = 0;
    const auto end_line = [&] {
      if (lines.empty()) return;
      Line& line = lines.back();
      line.widths = shared(room, widths, gap_);
      for (std::size_t each = 0; each < line.widgets.size(); ++each) {
        const Extent height = measured(*line.widgets[each], Gtk::Orientation::VERTICAL, line.widths[each]);
        line.height = {std::max(line.height.least, height.least), std::max(line.height.natural, height.natural),
                       line.height.expands || height.expands};
      }
      widths.clear();
    };
    for (auto* child = const_cast<Gtk::Widget&>(row).get_first_child(); child; child = child->get_next_sibling()) {
      if (!child->should_layout()) continue;
      const Extent width = measured(*child, Gtk::Orientation::HORIZONTAL);
      if (lines.empty() || taken + width.least > room) {
        end_line();
        lines.emplace_back();
        taken = 0;
      }
      lines.back().widgets.push_back(child);
      widths.push_back(width);
      taken += width.least + gap_;
    }
    end_line();
    return lines;
  }

  Gtk::SizeRequestMode get_request_mode_vfunc(const Gtk::Widget&) const override {
    return Gtk::SizeRequestMode::HEIGHT_FOR_WIDTH;
  }

  void measure_vfunc(const Gtk::Widget& row, Gtk::Orientation orientation, int for_size, int& least, int& natural,
                     int& least_baseline, int& natural_baseline) const override {
    least = 0;
    natural = -gap_;
    least_baseline = natural_baseline = -1;
    for (auto* child = const_cast<Gtk::Widget&>(row).get_first_child(); child; child = child->get_next_sibling()) {
      if (!child->should_layout()) continue;
      const Extent width = measured(*child, Gtk::Orientation::HORIZONTAL);
      least = std::max(least, width.least);
      natural += gap_ + width.natural;
    }
    natural = std::max(natural, least);
    if (orientation == Gtk::Orientation::HORIZONTAL) return;
    const auto lines = lines_of(row, for_size < 0 ? natural : for_size);
    least = natural = gap_ * std::max(0, static_cast<int>(lines.size()) - 1);
    for (const Line& line : lines) {
      least += line.height.least;
      natural += line.height.natural;
    }
  }

  void allocate_vfunc(const Gtk::Widget& row, int width, int height, int) override {
    const auto lines = lines_of(row, width);
    std::vector<Extent> extents;
    for (const Line& line : lines) extents.push_back(line.height);
    if (extents.size() == 1) extents[0].expands = true;
    const auto heights = shared(height, extents, gap_);
    for (std::size_t line = 0, top = 0; line < lines.size(); ++line) {
      int left = 0;
      for (std::size_t each = 0; each < lines[line].widgets.size(); ++each) {
        const int own = lines[line].widths[each];
        lines[line].widgets[each]->size_allocate({left, static_cast<int>(top), own, heights[line]}, -1);
        left += own + gap_;
      }
      top += static_cast<std::size_t>(heights[line] + gap_);
    }
  }

  const int gap_;
};

}  // namespace

Gtk::Box& with_wrapping_rows(Gtk::Box& column) {
  for (Gtk::Widget* child = column.get_first_child(); child; child = child->get_next_sibling()) {
    auto* box = dynamic_cast<Gtk::Box*>(child);
    // A list has rows of its own, and its titles stand above those.
    if (!box || dynamic_cast<List*>(child) || child->has_css_class("card-titles") ||
        !GTK_IS_BOX_LAYOUT(gtk_widget_get_layout_manager(child->gobj())))
      continue;
    if (box->has_css_class("horizontal"))
      box->set_layout_manager(Glib::make_refptr_for_instance(new WrappingLayout(box->get_spacing())));
    else
      with_wrapping_rows(*box);
  }
  return column;
}

}  // namespace ui::kit
