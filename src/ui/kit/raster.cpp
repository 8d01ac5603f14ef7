#include "ui/kit/raster.h"

#include "base/text.h"
#include "ui/kit/layout.h"

namespace ui::utils {
namespace {

std::string repeated(std::string_view character, std::size_t count) {
  std::string text;
  while (count-- > 0) text += character;
  return text;
}

std::string border(const std::vector<std::size_t>& widths, const char* first, const char* between, const char* last) {
  std::vector<std::string> columns;
  for (const std::size_t width : widths) columns.push_back(repeated("─", width));
  return first + base::text::join(columns, between) + last;
}

std::string formatted(const TableCell& cell) {
  const std::size_t length = base::text::length(cell.text);
  if (length > cell.width) return base::text::first(cell.text, cell.width == 0 ? 0 : cell.width - 1) + "…";
  const std::string blanks(cell.width - length, ' ');
  return cell.left_aligned ? cell.text + blanks : blanks + cell.text;
}

Gtk::Label* line(const kit::Text& text, const char* style) {
  kit::Label& label = kit::text(text);
  label.set_halign(Gtk::Align::START);
  label.add_css_class(style);
  return &label;
}

}  // namespace

std::string raster_header_top(const std::vector<std::size_t>& widths) { return border(widths, "┌", "┬", "┐"); }
std::string raster_separator(const std::vector<std::size_t>& widths) { return border(widths, "├", "┼", "┤"); }
std::string raster_header_bottom(const std::vector<std::size_t>& widths) { return border(widths, "└", "┴", "┘"); }

std::string raster_table_row(const std::vector<TableCell>& cells) {
  std::string row = "│";
  for (const TableCell& cell : cells) row += formatted(cell) + "│";
  return row;
}

std::string raster_label(std::string_view key, std::string_view value, std::size_t width) {
  const std::size_t used = base::text::length(key) + 3;
  return std::string(key) + " " + std::string(width > used ? width - used : 0, '.') + " : " + std::string(value);
}

std::string raster_kv(std::string_view prefix, std::string_view key, std::string_view value, std::size_t width) {
  return raster_label(std::string(prefix) + " " + std::string(key), value, width);
}

Gtk::Label* raster_widget(const std::string& text) { return line(text, "ispf-data-row"); }

Gtk::Grid* raster_kv_grid(const std::vector<KeyValue>& lines, std::size_t width) {
  auto* grid = Gtk::make_managed<Gtk::Grid>();
  grid->set_halign(Gtk::Align::START);
  int row = 0;
  for (const KeyValue& shown : lines)
    grid->attach(*raster_widget(raster_kv(shown.prefix, shown.key, shown.value, width)), 0, row++);
  return grid;
}

Gtk::Label* raster_section(const std::string& title) { return line(kit::bold(title), "ispf-col-header"); }

}  // namespace ui::utils
