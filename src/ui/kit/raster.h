#pragma once

#include <string>
#include <string_view>
#include <vector>

#include <gtkmm.h>

// Text tables: lines of monospace text with box-drawing characters. Widths count characters. Stored records, of which
// there may be thousands, belong into a RecordList.
namespace ui::utils {

struct TableCell {
  std::string text;
  std::size_t width;
  bool left_aligned = true;
};

struct KeyValue {
  std::string prefix, key, value;
};

std::string raster_header_top(const std::vector<std::size_t>& widths);
std::string raster_separator(const std::vector<std::size_t>& widths);
std::string raster_header_bottom(const std::vector<std::size_t>& widths);
std::string raster_table_row(const std::vector<TableCell>& cells);

// "Name ... : Meier", with the colon in the column that the width names.
std::string raster_label(std::string_view key, std::string_view value, std::size_t width);
std::string raster_kv(std::string_view prefix, std::string_view key, std::string_view value, std::size_t width);

Gtk::Label* raster_widget(const std::string& text);
Gtk::Grid* raster_kv_grid(const std::vector<KeyValue>& lines, std::size_t width);
Gtk::Label* raster_section(const std::string& title);

}  // namespace ui::utils
