#pragma once

#include <string>

#include <gtkmm.h>

#include "business/planning/route_sketch.h"

namespace ui::route_map {

// "#E51919" for the first route; the thirteenth has it again.
std::string color_of(std::size_t route);

// The map that the program draws itself. The wheel zooms it, and dragging moves it.
class RouteMap : public Gtk::DrawingArea {
 public:
  RouteMap();
  void show_sketch(business::route_sketch::Sketch sketch);

 private:
  using Canvas = Cairo::RefPtr<Cairo::Context>;

  void draw(const Canvas& screen, int width, int height);
  void begin_picture();
  bool paint_some();
  void paint_leg(const business::route_sketch::Sketch::Leg& leg);
  void paint_marker(const business::route_sketch::Sketch::Marker& marker);
  void paint_start();
  void write(const std::string& text, const char* font, double pixels, double x, double baseline);

  business::route_sketch::Sketch sketch_;
  business::route_sketch::View view_, painted_view_;
  business::route_sketch::Point offset_before_drag_;
  // A large practice's picture takes seconds. It grows here, a little for each frame, and the window stays alive.
  Canvas picture_;
  std::size_t painted_ = 0;
};

}  // namespace ui::route_map
