#include "base/pdf.h"

#include <algorithm>
#include <optional>

#include <cairo-pdf.h>
#include <pango/pangocairo.h>

#include "base/files.h"
#include "base/text.h"

namespace base::pdf {
namespace {

constexpr double points_per_mm = 72 / 25.4;
constexpr double page_width = 210;
constexpr double page_height = 297;

std::string one_line(std::string_view line) {
  std::string printable(line);
  std::ranges::replace_if(
      printable, [](char byte) { return g_ascii_iscntrl(byte); }, ' ');
  return text::valid(printable);
}

cairo_status_t append(void* bytes, const unsigned char* data, unsigned length) {
  static_cast<std::string*>(bytes)->append(reinterpret_cast<const char*>(data), length);
  return CAIRO_STATUS_SUCCESS;
}

}  // namespace

struct Document::Canvas {
  std::string bytes;
  cairo_surface_t* surface =
      cairo_pdf_surface_create_for_stream(append, &bytes, (page_width * points_per_mm), (page_height * points_per_mm));
  cairo_t* cairo = cairo_create(surface);
  PangoLayout* layout = pango_cairo_create_layout(cairo);

  Canvas() {
    // Every letter takes its plain width, whatever screen the program runs on, and can be found by a search.
    PangoContext* context = pango_layout_get_context(layout);
    cairo_font_options_t* options = cairo_font_options_create();
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    pango_cairo_context_set_font_options(context, options);
    cairo_font_options_destroy(options);
    pango_context_set_round_glyph_positions(context, false);
    PangoAttrList* attributes = pango_attr_list_new();
    pango_attr_list_insert(attributes, pango_attr_font_features_new("kern=0, liga=0, clig=0"));
    pango_attr_list_insert(attributes, pango_attr_insert_hyphens_new(false));
    pango_layout_set_attributes(layout, attributes);
    pango_attr_list_unref(attributes);
    pango_layout_set_auto_dir(layout, false);
    pango_layout_set_wrap(layout, PANGO_WRAP_WORD_CHAR);
  }
  Canvas(const Canvas&) = delete;
  ~Canvas() {
    g_object_unref(layout);
    cairo_destroy(cairo);
    cairo_surface_destroy(surface);
  }

  // Lays the text out, in lines of that many millimetres or in one, and tells how many it takes.
  double lay_out(Font font, std::string_view line, std::optional<double> width = {}) {
    PangoFontDescription* description = pango_font_description_from_string(font.name);
    pango_font_description_set_absolute_size(description, font.points * PANGO_SCALE);
    pango_layout_set_font_description(layout, description);
    pango_font_description_free(description);
    pango_layout_set_width(layout, width ? pango_units_from_double(*width * points_per_mm) : -1);
    pango_layout_set_text(layout, one_line(line).c_str(), -1);
    int units = 0;
    pango_layout_get_size(layout, &units, nullptr);
    return pango_units_to_double(units) / points_per_mm;
  }

  void move_to(double x, double y) { cairo_move_to(cairo, x * points_per_mm, (page_height - y) * points_per_mm); }

  void show_at(double x, double y) {
    move_to(x, y);
    pango_cairo_show_layout_line(cairo, pango_layout_get_line_readonly(layout, 0));
  }
};

Document::Document(std::string_view title) : canvas_(std::make_unique<Canvas>()) {
  cairo_pdf_surface_set_metadata(canvas_->surface, CAIRO_PDF_METADATA_TITLE, one_line(title).c_str());
}

Document::~Document() = default;

void Document::text(Font font, double x, double y, std::string_view line) {
  canvas_->lay_out(font, line);
  canvas_->show_at(x, y);
}

void Document::text_within(Font font, double x, double right, double y, std::string_view line) {
  const double width = canvas_->lay_out(font, line);
  if (width > right - x) canvas_->lay_out({font.name, std::max(1.0, font.points * (right - x) / width)}, line);
  canvas_->show_at(x, y);
}

void Document::text_cut(Font font, double x, double right, double y, std::string_view line, double least,
                        std::string_view end) {
  const double room = right - x;
  const std::string whole = std::string(line).append(end), rest = std::string("…").append(end);
  if (canvas_->lay_out(font, whole) * least / font.points <= room) return text_within(font, x, right, y, whole);
  font.points = least;
  const double cut = room - canvas_->lay_out(font, rest);
  canvas_->lay_out(font, line);
  int fitting = 0, trailing = 0;
  pango_layout_line_x_to_index(pango_layout_get_line_readonly(canvas_->layout, 0),
                               pango_units_from_double(cut * points_per_mm), &fitting, &trailing);
  text(font, x, y, std::string(pango_layout_get_text(canvas_->layout), static_cast<std::size_t>(fitting)) + rest);
}

void Document::rule(double left, double right, double y, Pen pen) {
  cairo_t* cairo = canvas_->cairo;
  cairo_save(cairo);
  cairo_set_source_rgb(cairo, pen.grey, pen.grey, pen.grey);
  cairo_set_line_width(cairo, pen.points);
  cairo_new_path(cairo);
  canvas_->move_to(left, y);
  cairo_rel_line_to(cairo, (right - left) * points_per_mm, 0);
  cairo_stroke(cairo);
  cairo_restore(cairo);
}

void Document::next_page() { cairo_show_page(canvas_->cairo); }

std::vector<std::string> Document::wrap(Font font, double width, std::string_view text) {
  std::vector<std::string> lines;
  for (const std::string& paragraph : text::split(text, '\n')) {
    canvas_->lay_out(font, paragraph, width);
    const char* laid_out = pango_layout_get_text(canvas_->layout);
    for (const GSList* entry = pango_layout_get_lines_readonly(canvas_->layout); entry; entry = entry->next) {
      const auto* line = static_cast<const PangoLayoutLine*>(entry->data);
      std::string& added = lines.emplace_back(laid_out + line->start_index, static_cast<std::size_t>(line->length));
      added.erase(added.find_last_not_of(' ') + 1);
    }
  }
  return lines;
}

Result<std::string> Document::bytes() {
  cairo_surface_finish(canvas_->surface);
  for (const cairo_status_t status : {cairo_status(canvas_->cairo), cairo_surface_status(canvas_->surface)}) {
    if (status != CAIRO_STATUS_SUCCESS) return fail(cairo_status_to_string(status));
  }
  return canvas_->bytes;
}

Result<> Document::save(const std::filesystem::path& file) {
  return bytes().and_then([&](const std::string& whole) { return files::write(file, whole); });
}

}  // namespace base::pdf
