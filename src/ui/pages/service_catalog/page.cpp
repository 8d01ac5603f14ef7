#include "ui/pages/service_catalog/page.h"

#include "ui/pages/service_catalog/tabs.h"

using namespace ui::kit;

namespace ui::service_catalog {
namespace {

class ServiceCatalogPage : public Page {
 public:
  ServiceCatalogPage()
      : Page("Leistungskatalog",
             "Leistungskatalog & Preisliste — Verwalten Sie abrechenbare Pflegeleistungen und deren Preise pro "
             "Kostenträger-Kategorie.") {
    add({tabs_.with({{"Leistungsarten", create_service_types_tab()},
                     {"Preisliste", create_prices_tab()},
                     {"Leistungskomplexe", create_lk_tab()}})});
  }

  void refill() override { tabs_.refill(); }

 private:
  Tabs tabs_;
};

}  // namespace

Page* create_service_catalog_page(const app_state::AppState&) { return &make<ServiceCatalogPage>(); }

}  // namespace ui::service_catalog
