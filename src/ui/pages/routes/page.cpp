#include "ui/pages/routes/page.h"

#include "base/text.h"
#include "business/planning/osm_map.h"
#include "ui/kit/kit.h"
#include "ui/kit/sorted_list.h"
#include "ui/pages/routes/route_map.h"
#include "ui/pages/routes/web_view.h"

namespace ui::route_optimization {
namespace {

using namespace kit;
using business::route_scoring::Route;
using business::route_scoring::RouteScore;

struct Ranked : RouteScore {
  std::size_t rank = 0;
};

// What is shown of the routes. They themselves hold every visit, and are not kept.
struct Calculation {
  std::vector<Ranked> ranking;
  std::vector<std::string> names;
  business::route_sketch::Sketch sketch;
  std::string street_map;
  std::size_t estimated_addresses = 0;
};

Result<Calculation> calculate(const base::Progress& progress) {
  auto tours = take(business::route_scoring::score_all_routes(progress));
  Calculation result{.sketch = business::route_sketch::sketch_of(tours.routes),
                     .street_map = business::osm_map::generate_osm_html_inner(tours.routes),
                     .estimated_addresses = tours.estimated_addresses};
  for (const RouteScore& score : tours.scores) result.ranking.push_back({score, result.ranking.size() + 1});
  for (const Route& route : tours.routes) result.names.push_back(route.name);
  return result;
}

// The tab with the street map. Nothing is loaded for it until it is in front and the routes are known.
class EmbeddedOsmMap : public View {
 public:
  EmbeddedOsmMap() {
    failure_.set_visible(false);
    view_.signal_failed().connect(on(&EmbeddedOsmMap::show_whether, false));
    add({view_, failure_});
  }

  void show_page(std::string html) {
    waiting_ = std::move(html);
    if (get_mapped()) refill();
  }

  void refill() override {
    if (!waiting_.empty()) background::run(*this, web_view::prepare, on(&EmbeddedOsmMap::show_waiting));
  }

 private:
  void show_waiting(const Result<>& prepared) {
    if (waiting_.empty()) return;
    const std::string html = std::exchange(waiting_, {});
    if (prepared) view_.show_html(html);
    show_whether(prepared.has_value());
  }

  void show_whether(bool working) {
    view_.set_visible(working);
    failure_.set_visible(!working);
  }

  web_view::WebView view_;
  Label failure_{
      "Die eingebettete Karte konnte nicht geladen werden.\nBitte überprüfen Sie die Installation der "
      "benötigten Systembibliotheken (WebKitGTK 6.0 unter Linux, Microsoft Edge WebView2 unter Windows)."};
  std::string waiting_;
};

class RoutePage : public Page {
 public:
  RoutePage()
      : Page("Routenoptimierung",
             "Optimierte Touren basierend auf tatsächlichen Patientendressen (Nominatim-Geocoding).") {
    table_.add_text("Rang", [](const Ranked& row) { return std::to_string(row.rank); });
    table_.sortable_by(&Ranked::rank);
    table_.add_text("Mit.", &Ranked::staff_name);
    table_.sortable_by([](const Ranked& row) { return Glib::ustring(base::text::valid(row.staff_name)); });
    add_figure("Pat.", &Ranked::visit_count);
    add_figure("km", &Ranked::distance_km);
    add_figure("Min", &Ranked::estimated_minutes);
    add_figure("Fen.", &Ranked::window_hits);
    add_figure("Qual+", &Ranked::qual_matches);
    add_figure("Qual-", &Ranked::qual_misses);
    add_figure("Pkt.", &Ranked::score);
    legend_.set_wrap(false);
    Gtk::ScrolledWindow& legend = scrolled(legend_);
    legend.set_policy(Gtk::PolicyType::AUTOMATIC, Gtk::PolicyType::NEVER);
    legend.set_vexpand(false);
    legend.set_size_request(-1, 40);  // with room for its scroll bar
    add({row({again_, text("(Geocoding-Cache wird wiederverwendet)")}), status_,
         tabs_.with(
             {{"Tabelle", tab({table_, hint(small("Die Routenoptimierung verwendet das Nominatim-API "
                                                  "(OpenStreetMap) zur Adressauflösung. Ergebnisse werden in der "
                                                  "SQLite-Datenbank zwischengespeichert. Die Fahrzeit ist eine "
                                                  "Schätzung basierend auf der Luftlinien-Distanz × 1,5 min/km."))})},
              {"Karte", tab({map_, legend})},
              {"OSM Karte", web_map_}})});
  }

  // It may take minutes, so only the first look and the button start it.
  void refill() override {
    if (!std::exchange(started_, true)) populate_routes();
    tabs_.refill();
  }

 private:
  template <class Figure>
  void add_figure(const std::string& title, Figure figure) {
    table_.add_number(title, [figure](const Ranked& row) {
      const int decimals = std::floating_point<std::remove_cvref_t<decltype(row.*figure)>> ? 1 : 0;
      return fmt::format("{:.{}f}", static_cast<double>(row.*figure), decimals);
    });
    table_.sortable_by(figure);
  }

  void populate_routes() {
    background::run(*this, {{again_}, &status_, "Adressen werden gesucht …"}, calculate, on(&RoutePage::show_tours));
  }

  void show_tours(Result<Calculation> result) {
    if (!status_.report(result, {}, "Die Routen konnten nicht berechnet werden: ")) return;
    if (result->estimated_addresses > 0)
      status_.warn(fmt::format("{} Adresse(n) nicht gefunden und nach der Postleitzahl geschätzt.",
                               result->estimated_addresses));
    table_.fill(std::move(result->ranking), "Keine Routendaten vorhanden.");
    map_.show_sketch(std::move(result->sketch));
    Text names;
    for (std::size_t index = 0; const std::string& name : result->names)
      names += rich("<span foreground='{}'>●</span> {}    ", route_map::color_of(index++), name);
    legend_.set(names);
    web_map_.show_page(std::move(result->street_map));
  }

  bool started_ = false;
  Button& again_ = refresh_button(on(&RoutePage::populate_routes), "Neu berechnen");
  StatusLine status_;
  Tabs tabs_;
  SortedList<Ranked> table_;
  route_map::RouteMap map_;
  Label legend_;
  EmbeddedOsmMap web_map_;
};

}  // namespace

Page* create_route_page(const app_state::AppState&) { return &make<RoutePage>(); }

}  // namespace ui::route_optimization
