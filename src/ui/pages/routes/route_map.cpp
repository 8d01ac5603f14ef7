#include "ui/pages/routes/route_map.h"

#include <chrono>
#include <numbers>

#include <fmt/format.h>

#include "base/text.h"

namespace ui::route_map {
namespace {

using business::route_sketch::border;
using business::route_sketch::Point;
using business::route_sketch::Sketch;

struct Color {
  double red, green, blue;
};

Color color(std::size_t route) {
  constexpr Color colors[] = {{0.9, 0.1, 0.1}, {0.1, 0.4, 0.8}, {0.1, 0.7, 0.2}, {0.8, 0.5, 0.0},
                              {0.6, 0.1, 0.6}, {0.0, 0.6, 0.6}, {0.7, 0.3, 0.1}, {0.9, 0.6, 0.7},
                              {0.4, 0.4, 0.4}, {0.9, 0.8, 0.1}, {0.1, 0.5, 0.8}, {0.7, 0.8, 0.2}};
  return colors[route % std::size(colors)];
}

void stroke(Cairo::Context& canvas, Point from, Point to) {
  canvas.move_to(from.x, from.y);
  canvas.line_to(to.x, to.y);
  canvas.stroke();
}

}  // namespace

std::string color_of(std::size_t route) {
  const auto [red, green, blue] = color(route);
  const auto byte = [](double share) { return static_cast<int>(share * 255); };
  return fmt::format("#{:02X}{:02X}{:02X}", byte(red), byte(green), byte(blue));
}

RouteMap::RouteMap() {
  set_expand();
  set_draw_func(sigc::mem_fun(*this, &RouteMap::draw));

  const auto wheel = Gtk::EventControllerScroll::create();
  wheel->set_flags(Gtk::EventControllerScroll::Flags::VERTICAL);
  wheel->signal_scroll().connect(
      [this](double, double downwards) {
        view_.scroll(downwards);
        queue_draw();
        return false;
      },
      false);
  add_controller(wheel);

  const auto drag = Gtk::GestureDrag::create();
  drag->signal_drag_begin().connect([this](double, double) { offset_before_drag_ = view_.offset; });
  drag->signal_drag_update().connect([this](double right, double down) {
    view_.offset = {offset_before_drag_.x + right, offset_before_drag_.y + down};
    queue_draw();
  });
  add_controller(drag);
}

void RouteMap::show_sketch(Sketch sketch) {
  sketch_ = std::move(sketch);
  picture_.reset();
  queue_draw();
}

void RouteMap::draw(const Canvas& screen, int width, int height) {
  view_.width = width;
  view_.height = height;
  if (!picture_ || view_ != painted_view_) begin_picture();
  if (paint_some()) Glib::signal_idle().connect_once(sigc::mem_fun(*this, &RouteMap::queue_draw));
  screen->set_source(picture_->get_target(), 0, 0);
  screen->paint();
}

void RouteMap::begin_picture() {
  const int scale = get_scale_factor();
  const auto surface =
      Cairo::ImageSurface::create(Cairo::Surface::Format::RGB24, get_width() * scale, get_height() * scale);
  cairo_surface_set_device_scale(surface->cobj(), scale, scale);
  picture_ = Cairo::Context::create(surface);
  painted_view_ = view_;
  painted_ = 0;

  picture_->set_source_rgb(0.95, 0.95, 0.97);
  picture_->paint();
  if (sketch_.markers.empty()) {
    picture_->set_source_rgb(0.5, 0.5, 0.5);
    return write("Keine Routendaten vorhanden.", "Sans", 14, 10, view_.height / 2);
  }
  picture_->set_source_rgba(0.8, 0.8, 0.85, 0.5);
  picture_->set_line_width(0.5);
  const double right = view_.width - border, bottom = view_.height - border;
  for (int tenth = 0; tenth < 10; ++tenth) {
    const double x = border + (right - border) * tenth / 10, y = border + (bottom - border) * tenth / 10;
    stroke(*picture_, {x, border}, {x, bottom});
    stroke(*picture_, {border, y}, {right, y});
  }
}

// The legs, then the markers, then the start. Whether something is left.
bool RouteMap::paint_some() {
  const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(30);
  const std::size_t legs = sketch_.legs.size(), start = legs + sketch_.markers.size();
  for (; start > 0 && painted_ <= start; ++painted_) {
    if (std::chrono::steady_clock::now() > until) return true;
    if (painted_ < legs)
      paint_leg(sketch_.legs[painted_]);
    else if (painted_ < start)
      paint_marker(sketch_.markers[painted_ - legs]);
    else
      paint_start();
  }
  return false;
}

void RouteMap::paint_leg(const Sketch::Leg& leg) {
  const auto [red, green, blue] = color(leg.route);
  picture_->set_source_rgba(red, green, blue, 0.7);
  picture_->set_line_width(2.5 * view_.zoom);
  stroke(*picture_, sketch_.on_screen(leg.from, view_), sketch_.on_screen(leg.to, view_));
}

void RouteMap::paint_marker(const Sketch::Marker& marker) {
  const auto [red, green, blue] = color(marker.route);
  const auto [x, y] = sketch_.on_screen(marker.at, view_);
  const double zoom = view_.zoom;
  picture_->begin_new_path();
  picture_->arc(x, y, 6 * zoom, 0, 2 * std::numbers::pi);
  picture_->set_source_rgba(red, green, blue, 0.9);
  picture_->fill_preserve();
  picture_->set_source_rgb(0.2, 0.2, 0.2);
  picture_->set_line_width(zoom);
  picture_->stroke();
  picture_->set_source_rgb(0.1, 0.1, 0.1);
  if (zoom > 0.6) write(marker.label, "Sans Bold", 9 * zoom, x + 6 * zoom + 2, y + (3 + 11 * marker.line) * zoom);
}

void RouteMap::paint_start() {
  const auto [x, y] = sketch_.on_screen(sketch_.start, view_);
  const double reach = 8 * view_.zoom;
  picture_->begin_new_path();
  for (const Point corner : {Point{x, y - reach}, {x + 0.7 * reach, y}, {x, y + reach}, {x - 0.7 * reach, y}})
    picture_->line_to(corner.x, corner.y);
  picture_->set_source_rgb(0.9, 0.6, 0.0);
  picture_->fill();
  picture_->set_source_rgb(0, 0, 0);
  // Above the line on which the patient's name stands.
  write("Start", "Sans Bold", 10 * view_.zoom, x + reach + 3, y - reach);
}

void RouteMap::write(const std::string& text, const char* font, double pixels, double x, double baseline) {
  Pango::FontDescription description(font);
  description.set_absolute_size(pixels * Pango::SCALE);
  const auto layout = create_pango_layout(base::text::first(base::text::valid(text), 60));
  layout->set_font_description(description);
  picture_->move_to(x, baseline);
  layout->get_line(0)->show_in_cairo_context(picture_);
}

}  // namespace ui::route_map
