#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "business/planning/route_scoring.h"

// The routes laid out flat, in true proportions, for the map that the program draws itself.
namespace business::route_sketch {

struct Point {
  double x = 0, y = 0;
  auto operator<=>(const Point&) const = default;
};

// How somebody looks at the sketch; lengths are pixels.
struct View {
  double width = 0, height = 0;
  Point offset;
  double zoom = 1;

  void scroll(double downwards);
  bool operator==(const View&) const = default;
};

constexpr double border = 40;

// Months of visits go the same ways again and again. Each leg of a route is here once, and so is each patient.
struct Sketch {
  struct Leg {
    Point from, to;
    std::size_t route;
  };
  struct Marker {
    Point at;
    std::string label;
    std::size_t route;  // the last one that comes here
    int line = 0;       // the labels of one place stand below each other
  };

  std::vector<Leg> legs;
  std::vector<Marker> markers;
  Point start;  // of the first route
  Point centre, extent;

  Point on_screen(Point point, const View& view) const;
};

Sketch sketch_of(const std::vector<route_scoring::Route>& routes);

}  // namespace business::route_sketch
