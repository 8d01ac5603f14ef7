#include "business/planning/route_scoring.h"

#include <glib.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <unordered_map>

#include "business/billing/company.h"
#include "business/planning/geocoding.h"
#include "db/deployment_db.h"
#include "db/patient_db.h"
#include "db/staff_db.h"
#include "db/with_store.h"
#include "models/person.h"

namespace business::route_scoring {
namespace {

using base::take;
using geocoding::Position;
using models::deployment::Deployment;
using models::patient::Patient;
using models::staff::StaffMember;

// What a tour needs of a patient.
struct Destination {
  RouteMapStop stop;
  std::optional<base::dates::Time> from, until;
  std::vector<std::string> required;
};
using Destinations = std::unordered_map<std::int64_t, Destination>;

std::string depot_address() {
  const auto company = take(company::read());
  if (company.street.empty() && company.postal_code.empty() && company.city.empty())
    return geocoding::build_address("Alexanderplatz", "1", "10178", "Berlin");
  return geocoding::build_address(company.street, company.street_number, company.postal_code, company.city);
}

Destination locate(const Patient& patient, geocoding::GeocodingEngine& geocoder) {
  const auto [lat, lon] = geocoder.geocode(
      geocoding::build_address(patient.street, patient.street_number, patient.postal_code, patient.city));
  return {{lat, lon, base::text::initial(patient.first_name) + ". " + patient.last_name,
           models::person::full_name(patient), patient.id},
          patient.preferred_time_start,
          patient.preferred_time_end,
          patient.required_qual_list()};
}

double kilometres(Position from, Position to) {
  constexpr double degree = std::numbers::pi / 180, earth_radius = 6371;
  const auto haversine = [](double degrees) { return std::pow(std::sin(degrees * degree / 2), 2); };
  const double share = haversine(to.lat - from.lat) +
                       std::cos(from.lat * degree) * std::cos(to.lat * degree) * haversine(to.lon - from.lon);
  return 2 * std::asin(std::sqrt(std::min(share, 1.0))) * earth_radius;
}

RouteScore score_of(const StaffMember& member, const std::vector<Deployment>& tour, const Destinations& destinations,
                    Position here) {
  RouteScore row{.staff_name = models::person::full_name(member), .staff_id = member.id, .visit_count = tour.size()};
  const std::vector<std::string> skills = member.qual_list();
  for (const Deployment& visit : tour) {
    const auto found = destinations.find(visit.patient_id);
    if (found == destinations.end()) continue;
    const auto& [stop, from, until, required] = found->second;
    const Position there{stop.lat, stop.lon};
    row.distance_km += kilometres(std::exchange(here, there), there);
    const auto start = base::dates::parse_time(visit.start_time);
    if (start && from && until && *from <= *start && *start <= *until) ++row.window_hits;
    for (const std::string& needed : required) {
      const auto is_needed = [&](const std::string& skill) {
        return g_ascii_strcasecmp(skill.c_str(), needed.c_str()) == 0;
      };
      ++(std::ranges::any_of(skills, is_needed) ? row.qual_matches : row.qual_misses);
    }
  }
  row.estimated_minutes = row.distance_km * 1.5;
  row.score = 10.0 * row.visit_count + (row.distance_km * -0.8 + 100) + 5.0 * row.window_hits + 8.0 * row.qual_matches -
              15.0 * row.qual_misses;
  return row;
}

std::vector<RouteMapStop> stops_of(std::vector<Deployment> tour, const Destinations& destinations) {
  std::ranges::stable_sort(tour, {}, &Deployment::start_time);
  std::vector<RouteMapStop> stops;
  for (const Deployment& visit : tour)
    if (const auto found = destinations.find(visit.patient_id); found != destinations.end())
      stops.push_back(found->second.stop);
  return stops;
}

}  // namespace

base::Result<Tours> score_all_routes(const base::Progress& progress) {
  return db::attempt([&] {
    const auto go_on = [&] {
      if (progress.stopped()) throw base::Failure({"Abgebrochen"});
    };
    const auto deployments = take(db::deployment_db::DeploymentDb::open());
    // The addresses of patients whom nobody visits are none of the geocoder's business.
    const std::vector<std::int64_t> visited = take(deployments.visited_patients());
    Tours tours;
    if (visited.empty()) return tours;

    const std::string depot_at = depot_address();
    geocoding::GeocodingEngine geocoder(depot_at, progress.stop);
    progress.report(0, visited.size());
    const Position depot = geocoder.geocode(depot_at);
    const auto patients = take(db::patient_db::PatientDb::open());
    Destinations destinations;
    for (std::size_t done = 0; const std::int64_t id : visited) {
      go_on();
      if (const auto patient = take(patients.get_by_id(id))) destinations[id] = locate(*patient, geocoder);
      progress.report(++done, visited.size());
    }
    tours.estimated_addresses = geocoder.estimated();

    for (const StaffMember& member : take(db::with_store(&db::staff_db::StaffDb::get_all))) {
      go_on();
      auto tour = take(deployments.get_for_staff(member.id));
      if (tour.empty()) continue;
      tours.scores.push_back(score_of(member, tour, destinations, depot));
      if (auto stops = stops_of(std::move(tour), destinations); !stops.empty())
        tours.routes.push_back({tours.scores.back().staff_name, std::move(stops)});
    }
    std::ranges::stable_sort(tours.scores, std::greater(), &RouteScore::score);
    return tours;
  });
}

}  // namespace business::route_scoring
