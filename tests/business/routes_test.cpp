#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "business/planning/geocoding.h"
#include "business/planning/osm_map.h"
#include "business/planning/route_scoring.h"
#include "business/planning/route_sketch.h"
#include "support/http_server.h"
#include "support/planning.h"

namespace {

using base::take;
using business::geocoding::address_hash;
using business::geocoding::GeocodingEngine;
using business::geocoding::Position;
using business::route_scoring::Route;
using business::route_scoring::score_all_routes;

class Routes : public testing::Test, protected support::Planning {
 protected:
  Routes() { setenv("KX_GEOCODER_URL", server.url().c_str(), 1); }

  void answer(const std::string& query, const std::string& body) {
    server.answer("GET /search?q=" + query + "&format=json&limit=1&addressdetails=1", body);
  }
  void known(const std::string& address, Position position) {
    take(take(db::geocache_db::GeocacheDb::open()).set(address_hash(address), position, ""));
  }

  support::HttpServer server;
};

TEST(AddressHash, IsThatOfStoredTables) { EXPECT_EQ(address_hash("abc"), -1222198482973350627); }

TEST_F(Routes, AnAddressIsAskedForOnceAndNoFasterThanOneASecond) {
  answer("Stra%C3%9Fe+1", R"([{"lat": "48.5", "lon": "9.25", "display_name": "Ulm"}])");
  answer("30999", R"([{"lat": "NaN", "lon": "9.25"}])");
  const auto began = std::chrono::steady_clock::now();
  GeocodingEngine engine("");
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(engine.geocode("30999"), (Position{52.4, 9.7}));
    EXPECT_EQ(engine.geocode("Straße 1"), (Position{48.5, 9.25}));
  }
  EXPECT_GE(std::chrono::steady_clock::now() - began, std::chrono::seconds(2));
  EXPECT_EQ(GeocodingEngine("").geocode("Straße 1"), (Position{48.5, 9.25}));
  EXPECT_EQ(server.requests().size(), 2u);
  EXPECT_EQ(value("SELECT group_concat(display_name) FROM geocache"), "Ulm");
}

TEST_F(Routes, AfterOneFailureToReachTheServiceARunTakesRegions) {
  unsetenv("KX_GEOCODER_URL");
  known("bekannt", {1, 2});
  GeocodingEngine engine("Markt 1, 80331 München");
  EXPECT_EQ(engine.geocode("Weg 10115, 50667 Köln"), (Position{50.9, 6.9}));
  setenv("KX_GEOCODER_URL", server.url().c_str(), 1);
  EXPECT_EQ(engine.geocode("Weg 123456, 99"), (Position{53.0, 13.5}));
  EXPECT_EQ(engine.geocode("ohne 1234"), (Position{48.1, 11.6}));
  EXPECT_EQ(engine.geocode("bekannt"), (Position{1, 2}));
  EXPECT_EQ(engine.estimated(), 3u);
  EXPECT_TRUE(server.requests().empty());
}

TEST_F(Routes, ToursAreScoredByDayAndDrawnByTimeOfDay) {
  database.exec(R"(
    INSERT INTO app_settings (key, value) VALUES ('company_city', 'Ulm');
    UPDATE staff SET qualifications = 'wundexperte, PDL' WHERE id = 2;
    UPDATE patients SET city = last_name;
    UPDATE patients SET preferred_time_start = '08:00', preferred_time_end = '09:00',
      required_qualifications = 'Wundexperte, Beatmung' WHERE id = 1)");
  constexpr double ten_km = 10 / 6371.0 * 180 / std::numbers::pi;
  known(" ,  Ulm, Deutschland", {50, 10});
  known(" ,  Krause, Deutschland", {50 + ten_km, 10});
  known(" ,  Becker, Deutschland", {50 + 3 * ten_km, 10});
  plan(1, 2, "2025-03-03", "08:00", "09:00");
  plan(2, 2, "2025-03-03", "14:00", "15:00", "storniert");
  plan(2, 1, "2025-03-04", "09:00", "10:00");
  plan(2, 1, "2025-03-05", "09:01", "10:00");

  const auto tours = take(score_all_routes());
  ASSERT_EQ(tours.scores.size(), 2u);
  const auto &anna = tours.scores[0], &bernd = tours.scores[1];
  EXPECT_NEAR(anna.score, 102, 1e-6);
  EXPECT_NEAR(anna.estimated_minutes, 15, 1e-6);
  EXPECT_NEAR(bernd.score, 30 + (100 - 24) + 5 + 16 - 30, 1e-6);
  ASSERT_EQ(tours.routes.size(), 2u);
  EXPECT_EQ(tours.routes[1].name, "Bernd Schulz");
  EXPECT_EQ(tours.routes[1].stops.at(0).label + tours.routes[1].stops.at(2).label, "M. BeckerO. Krause");
  EXPECT_TRUE(server.requests().empty());

  plan(2, 1, "2025-03-06", "08:00", "10:00");
  EXPECT_EQ(take(score_all_routes()).scores[0].staff_name, "Bernd Schulz");
}

TEST_F(Routes, ARunThatNobodyWaitsForAsksForNothingMore) {
  plan(1, 1, "2025-03-03", "08:00", "09:00");
  std::stop_source window;
  EXPECT_FALSE(score_all_routes({[&](std::size_t, std::size_t) { window.request_stop(); }, window.get_token()}));
  EXPECT_TRUE(server.requests().empty());
}

TEST(RouteSketch, ShowsASquareOfLandAsASquare) {
  const double east = 0.1 / std::cos(52.05 * std::numbers::pi / 180);
  const auto sketch = business::route_sketch::sketch_of({{"A", {{52, 13}, {52.1, 13 + east}, {52, 13}}}});
  ASSERT_EQ(sketch.legs.size(), 1u);
  const auto from = sketch.on_screen(sketch.legs[0].from, {900, 500}),
             to = sketch.on_screen(sketch.legs[0].to, {900, 500});
  EXPECT_NEAR(to.x - from.x, 300, 0.5);
  EXPECT_NEAR(from.y - to.y, 300, 0.5);
  EXPECT_NEAR(from.x, 300, 0.5);
}

TEST(RouteSketch, WritesTheNamesOfOnePlaceBelowEachOther) {
  const auto sketch = business::route_sketch::sketch_of(
      {{"A", {{52, 13, "Alt"}, {53, 13, "Berg"}}}, {"B", {{52, 13, "Cord"}, {52, 13, "Alt"}}}});
  std::map<std::string, int> lines;
  for (const auto& marker : sketch.markers) lines[marker.label] = marker.line;
  EXPECT_EQ(lines, (std::map<std::string, int>{{"Alt", 0}, {"Berg", 0}, {"Cord", 1}}));
}

TEST(WebMap, HoldsEachLegOnceAndTheLastStopOfEachPlace) {
  const std::string page = business::osm_map::generate_osm_html_inner(
      {Route{"A", {{52, 13, "a"}, {53, 13, "b"}, {52, 13, "c"}, {52, 13, "d"}}}, Route{"B", {{53, 13, "e"}}}});
  EXPECT_NE(page.find(R"([{"name":"A","count":4,"legs":[[[52.0,13.0],[53.0,13.0]]],"stops":[)"
                      R"({"label":"d","lat":52.0,"lon":13.0,"number":4,"patient_name":""}]},)"
                      R"({"name":"B","count":1,"legs":[],"stops":[{"label":"e",)"),
            std::string::npos);
  EXPECT_NE(page.find(R"(START = {"lat":52.0,"lon":13.0};)"), std::string::npos);
}

TEST(WebMap, NoNameRunsAsScriptOrFillsAPlaceholder) {
  const std::string page =
      business::osm_map::generate_osm_html_inner({Route{"</script>", {{52.5, 13, "__COLORS__", "Ö"}}}});
  EXPECT_NE(page.find(R"(ROUTE_DATA = [{"name":"\u003c/script>","count":1,"legs":[],"stops":[{"label":)"
                      R"("__COLORS__","lat":52.5,"lon":13.0,"number":1,"patient_name":"Ö"}]}];)"),
            std::string::npos);
  EXPECT_NE(page.find(R"(COLORS = ["#E62020","#1A66CC",)"), std::string::npos);
}

}  // namespace
