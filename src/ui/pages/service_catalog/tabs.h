#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include <gtkmm.h>

#include "app_state.h"
#include "db/service_catalog_db.h"

namespace ui::service_catalog {

using db::service_catalog_db::ServiceCatalogDb;

// A row of one of the page's lists, and a text in it that takes the room there is.
Gtk::Box& make_row();
Gtk::Label& make_details(const std::string& markup);

// A list of the catalogue below the buttons that add to it and refill it.
class ListTab : public Gtk::Box {
 protected:
  using Rows = std::vector<std::pair<std::int64_t, Gtk::Widget*>>;  // with the id of what each shows

  ListTab(const app_state::AppState& state, const std::string& add_text, const std::string& when_empty);

  virtual void add() = 0;
  virtual base::Result<Rows> read_rows(const ServiceCatalogDb& catalog) = 0;

  void remove(const std::string& question, std::function<base::Result<int>(ServiceCatalogDb)> removal);
  // Fills both lists again, since a service type takes its prices with it.
  void refresh_lists() { state_.refresh_current_page(); }

  app_state::AppState state_;

 private:
  void refill();
  Gtk::Label& say(const std::string& text);

  std::string when_empty_;
  std::vector<std::int64_t> ids_;
  Gtk::Box list_{Gtk::Orientation::VERTICAL, 4};
};

Gtk::Widget* create_service_types_tab(const app_state::AppState& state);
Gtk::Widget* create_prices_tab(const app_state::AppState& state);
Gtk::Widget* create_lk_tab(const app_state::AppState& state);

}  // namespace ui::service_catalog
