#pragma once

#include <string>
#include <vector>

#include "business/planning/route_scoring.h"

namespace business::osm_map {

// A web page that shows the routes on a street map.
std::string generate_osm_html_inner(const std::vector<route_scoring::Route>& routes);

}  // namespace business::osm_map
