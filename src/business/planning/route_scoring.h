#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "base/progress.h"
#include "base/result.h"

// A member's tour is all of their visits, of every day and every status.
namespace business::route_scoring {

struct RouteScore {
  std::string staff_name;
  std::int64_t staff_id = 0;
  std::size_t visit_count = 0;
  double estimated_minutes = 0;
  double distance_km = 0;       // as the crow flies, from the depot to the last visit
  std::size_t window_hits = 0;  // visits that start when the patient wishes
  std::size_t qual_matches = 0;
  std::size_t qual_misses = 0;
  double score = 0;
};

struct RouteMapStop {
  double lat = 0;
  double lon = 0;
  std::string label;  // "M. Becker"
  std::string patient_name;
  std::int64_t patient_id = 0;
};

struct Route {
  std::string name;                 // the member's
  std::vector<RouteMapStop> stops;  // by time of day
};

struct Tours {
  std::vector<RouteScore> scores;  // the best first
  std::vector<Route> routes;       // by last name
  std::size_t estimated_addresses = 0;
};

// Scores and routes of everybody who has visits. It takes a second for every address that is new to the geocoder, and
// its progress counts addresses.
base::Result<Tours> score_all_routes(const base::Progress& progress = {});

}  // namespace business::route_scoring
