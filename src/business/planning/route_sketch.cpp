#include "business/planning/route_sketch.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <set>

namespace business::route_sketch {
namespace {

// Mercator's projection, in the unit of the longitude. It does not reach the poles.
Point project(double lat, double lon) {
  constexpr double degree = std::numbers::pi / 180;
  return {lon, std::log(std::tan(std::numbers::pi / 4 + std::clamp(lat, -85.0, 85.0) * degree / 2)) / degree};
}

struct Span {
  double low = HUGE_VAL, high = -HUGE_VAL;

  void include(double value) { *this = {std::min(low, value), std::max(high, value)}; }
  Span padded() const {
    const double pad = std::max(high - low, 0.01) * 0.2;
    return {low - pad, high + pad};
  }
};

}  // namespace

void View::scroll(double downwards) {
  if (downwards != 0) zoom = std::clamp(zoom * (downwards > 0 ? 0.9 : 1.1), 0.1, 10.0);
}

Point Sketch::on_screen(Point point, const View& view) const {
  const double fitted = std::min((view.width - 2 * border) / extent.x, (view.height - 2 * border) / extent.y);
  const double scale = std::max(fitted, 0.0) * view.zoom;
  return {view.width / 2 + view.offset.x + (point.x - centre.x) * scale,
          view.height / 2 + view.offset.y - (point.y - centre.y) * scale};
}

Sketch sketch_of(const std::vector<route_scoring::Route>& routes) {
  Sketch sketch;
  Span lat, lon;
  std::map<std::pair<Point, std::string>, std::size_t> markers;
  for (std::size_t route = 0; route < routes.size(); ++route) {
    std::set<std::pair<Point, Point>> legs;
    std::optional<Point> previous;
    for (const auto& stop : routes[route].stops) {
      const Point here = project(stop.lat, stop.lon);
      if (markers.empty()) sketch.start = here;
      markers[{here, stop.label}] = route;
      if (previous && *previous != here && legs.insert(std::minmax(*previous, here)).second)
        sketch.legs.push_back({*previous, here, route});
      previous = here;
      lat.include(stop.lat);
      lon.include(stop.lon);
    }
  }
  if (markers.empty()) return sketch;
  std::map<Point, int> lines;
  for (const auto& [place, route] : markers)
    sketch.markers.push_back({place.first, place.second, route, lines[place.first]++});
  std::ranges::stable_sort(sketch.markers, {}, &Sketch::Marker::route);

  const Point low = project(lat.padded().low, lon.padded().low), high = project(lat.padded().high, lon.padded().high);
  sketch.centre = {(low.x + high.x) / 2, (low.y + high.y) / 2};
  sketch.extent = {std::max(high.x - low.x, 0.001), std::max(high.y - low.y, 0.001)};
  return sketch;
}

}  // namespace business::route_sketch
