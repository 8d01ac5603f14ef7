#include "business/planning/osm_map.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>

#include "base/json.h"
#include "base/text.h"
#include "service_addresses.h"

namespace business::osm_map {
namespace {

using base::json::Json;
using route_scoring::Route;
using route_scoring::RouteMapStop;
using Place = std::array<double, 2>;  // latitude and longitude

constexpr std::string_view document = R"html(<!DOCTYPE html>
<html lang="de">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<title>Kestrowandelin – Routenkarte</title>
<link rel="stylesheet" href="__LIBRARY__/leaflet.css"
  integrity="sha256-p4NxAoJBhIIN+hmNHrzRCf9tD/miZyoHS5obTRR9BMY=" crossorigin="">
<script src="__LIBRARY__/leaflet.js"
  integrity="sha256-20nQCchB9co0qIjJZRGuk2/Z9VM+kNiyxNV1lvTlZBo=" crossorigin=""></script>
<style>
* { margin: 0; padding: 0; box-sizing: border-box; }
body { font-family: 'Segoe UI',system-ui,sans-serif; }
#map { height: 100vh; width: 100vw; }
.legend { background: white; padding: 10px 14px; border-radius: 8px; box-shadow: 0 2px 8px rgba(0,0,0,0.2);
  font-size: 13px; line-height: 1.6; max-height: 80vh; overflow-y: auto; }
.legend-item { display: flex; align-items: center; gap: 6px; }
.legend-swatch { display: inline-block; width: 18px; height: 4px; border-radius: 2px; }
.stop, .start { border: 2px solid white; box-shadow: 0 1px 4px rgba(0,0,0,0.3); }
.stop { width: 22px; height: 22px; border-radius: 50%; color: white; font-size: 11px; font-weight: bold;
  display: flex; align-items: center; justify-content: center; }
.start { width: 16px; height: 16px; background: #FF8C00; transform: rotate(45deg); }
</style>
</head>
<body>
<div id="map"></div>
<script>
const ROUTE_DATA = __ROUTE_DATA__;
const START = __START__;
const COLORS = __COLORS__;

const escaped = text => text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`);
const colorOf = index => COLORS[index % COLORS.length];
const placeOf = stop => [stop.lat, stop.lon];

function showRoutes() {
  const places = ROUTE_DATA.flatMap(route => route.stops.map(placeOf));
  // For zooming smoothly, every marker gets a layer of its own. Thousands of layers take seconds and half a gigabyte.
  if (places.length > 500) L.Browser.any3d = false;
  const map = L.map('map', {zoomControl: true, attributionControl: true});
  L.tileLayer(__TILES__, {
    maxZoom: 19, attribution: '&copy; <a href="https://www.openstreetmap.org/copyright">OpenStreetMap</a>'
  }).addTo(map);
  const mark = (stop, html, size, lift, popup) => L.marker(placeOf(stop), {icon: L.divIcon({
    html, className: '', iconSize: [size, size], iconAnchor: [size / 2, size / 2], popupAnchor: [0, -lift]
  })}).bindPopup(popup).addTo(map);

  ROUTE_DATA.forEach((route, index) => {
    const color = colorOf(index);
    if (route.legs.length > 0) L.polyline(route.legs, {color, weight: 4, opacity: 0.85}).addTo(map);
    for (const stop of route.stops)
      mark(stop, `<div class="stop" style="background:${color}">${stop.number}</div>`, 22, 14,
        `<b>${escaped(stop.label)}</b><br/>${escaped(stop.patient_name)}<br/>` +
        `<span style="font-size:11px;color:#666">${escaped(route.name)} &middot; Stop #${stop.number}</span>`);
  });
  if (START) mark(START, '<div class="start"></div>', 16, 10, '<b>Start (Dienstsitz)</b>');

  if (places.length > 0) map.fitBounds(L.latLngBounds(places).pad(0.15));
  else map.setView([51.1657, 10.4515], 6);

  const legend = L.control({position: 'topright'});
  legend.onAdd = () => {
    const box = L.DomUtil.create('div', 'legend');
    box.innerHTML = '<b>Routen</b><br/>' + ROUTE_DATA.map((route, index) =>
      `<div class="legend-item"><span class="legend-swatch" style="background:${colorOf(index)}"></span> ` +
      `${escaped(route.name)} (${route.count} Stopps)</div>`).join('');
    L.DomEvent.disableScrollPropagation(box);
    return box;
  };
  legend.addTo(map);
}

if (window.L) showRoutes();
else document.getElementById('map').textContent = 'Die Kartenbibliothek konnte nicht geladen werden.';
</script>
</body>
</html>
)html";

// No "</script>" in a name may end the block in which it stands.
std::string for_script(const Json& value) {
  std::string written;
  for (const char byte : base::json::compact(value)) byte == '<' ? written += "\\u003c" : written += byte;
  return written;
}

Place place_of(const RouteMapStop& stop) { return {stop.lat, stop.lon}; }

// Months of visits go the same ways again and again. A route has each of its legs once, and of the stops at one place
// only the last of all, whose marker would cover the others.
std::string build_routes_json(const std::vector<Route>& routes) {
  std::map<Place, const RouteMapStop*> uppermost;
  for (const Route& route : routes)
    for (const RouteMapStop& stop : route.stops) uppermost[place_of(stop)] = &stop;

  std::vector<std::string> written;
  for (const Route& route : routes) {
    std::set<std::array<Place, 2>> legs;
    Json stops = Json::array();
    for (std::size_t index = 0; index < route.stops.size(); ++index) {
      const RouteMapStop& stop = route.stops[index];
      const Place here = place_of(stop), before = index > 0 ? place_of(route.stops[index - 1]) : here;
      if (before != here) legs.insert({std::min(before, here), std::max(before, here)});
      if (uppermost[here] != &stop) continue;
      stops.push_back({{"label", stop.label},
                       {"lat", stop.lat},
                       {"lon", stop.lon},
                       {"number", index + 1},
                       {"patient_name", stop.patient_name}});
    }
    written.push_back(
        for_script({{"name", route.name}, {"count", route.stops.size()}, {"legs", legs}, {"stops", std::move(stops)}}));
  }
  return "[" + base::text::join(written, ",") + "]";
}

Json start_of(const std::vector<Route>& routes) {
  if (routes.empty() || routes[0].stops.empty()) return nullptr;
  return {{"lat", routes[0].stops[0].lat}, {"lon", routes[0].stops[0].lon}};
}

}  // namespace

std::string generate_osm_html_inner(const std::vector<Route>& routes) {
  const std::map<std::string_view, std::string> values = {
      {"ROUTE_DATA", build_routes_json(routes)},
      {"START", for_script(start_of(routes))},
      {"COLORS", for_script({"#E62020", "#1A66CC", "#1AB333", "#CC8000", "#991A99", "#009999", "#B34D1A", "#E699B3",
                             "#666666", "#E6CC1A", "#1A80CC", "#B3CC33"})},
      {"LIBRARY", base::text::escape_xml(service_addresses::map_library())},
      {"TILES", for_script(service_addresses::map_tiles())}};
  // In one pass, so that a name is never taken for a placeholder.
  std::string page;
  std::size_t done = 0;
  for (std::size_t open; (open = document.find("__", done)) != std::string_view::npos;) {
    const std::size_t close = document.find("__", open + 2);
    page += document.substr(done, open - done);
    page += values.at(document.substr(open + 2, close - open - 2));
    done = close + 2;
  }
  return page += document.substr(done);
}

}  // namespace business::osm_map
