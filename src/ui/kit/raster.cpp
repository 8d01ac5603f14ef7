#include "ui/kit/raster.h"

#include "base/text.h"
#include "ui/look/styles.h"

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

Gtk::Label* line(const std::string& text, const char* style) {
  auto* label = Gtk::make_managed<Gtk::Label>(text);
  label->set_halign(Gtk::Align::START);
  label->set_selectable();
  label->add_css_class(style);
  return label;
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

Gtk::Label* raster_widget(const std::string& text) {
  Gtk::Label* label = line(text, "ispf-data-row");
  label->set_wrap();
  return label;
}

Gtk::Grid* raster_kv_grid(const std::vector<KeyValue>& lines, std::size_t width) {
  auto* grid = Gtk::make_managed<Gtk::Grid>();
  grid->set_halign(Gtk::Align::START);
  int row = 0;
  for (const KeyValue& shown : lines)
    grid->attach(*raster_widget(raster_kv(shown.prefix, shown.key, shown.value, width)), 0, row++);
  return grid;
}

Gtk::Label* raster_section(const std::string& title) {
  Gtk::Label* label = line("", "ispf-col-header");
  label->set_markup("<b>" + title + "</b>");
  return label;
}

void attach_grid_column_header(Gtk::Grid& grid, int row, const std::vector<std::string>& titles) {
  int column = 0;
  for (const std::string& title : titles) grid.attach(*line(title, "ispf-col-header"), column++, row);
}

Gtk::Box* create_ispf_column_header(const std::vector<ColumnTitle>& columns) {
  std::vector<std::string> cells;
  for (const ColumnTitle& column : columns) {
    const std::string title = base::text::first(column.title, column.width);
    cells.push_back(title + std::string(column.width - base::text::length(title), ' '));
  }
  auto* box = Gtk::make_managed<Gtk::Box>();
  box->append(*line(base::text::join(cells, " │ "), "ispf-col-header"));
  return box;
}

void register_ispf_css() {
  static bool registered = false;
  const auto display = Gdk::Display::get_default();
  if (registered || !display) return;
  registered = true;
  const auto provider = Gtk::CssProvider::create();
  provider->load_from_data(styles::text_tables);
  Gtk::StyleContext::add_provider_for_display(display, provider, GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

}  // namespace ui::utils
