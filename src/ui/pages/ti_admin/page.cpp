#include "ui/pages/ti_admin/page.h"

#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;

class TiPage : public Page {
 public:
  TiPage() : Page("TI-Anbindung", "Telematikinfrastruktur (TI) — Anbindung an die deutsche TI.") {
    add({backend_, tabs_.with({{"Konfiguration", create_config_tab(backend_)},
                               {"VSDM", create_vsdm_tab(backend_)},
                               {"eAU", create_eau_tab(backend_)},
                               {"eRezept", create_erezpt_tab(backend_)},
                               {"KIM (Kommunikation)", create_kim_tab(backend_)},
                               {"ePA (Akte)", create_epa_tab(backend_)},
                               {"C5 Compliance", create_c5_tab(backend_)},
                               {"KIM-Adressen", create_kim_address_tab(backend_)},
                               {"eLNW", create_elnw_tab(backend_)},
                               {"Medikation & PIO", create_medication_pio_tab(backend_)}})});
  }

  void refill() override {
    const bool first = !backend_.loaded();
    if (first) backend_.load();
    for (int place = 0; place < tabs_.get_n_pages(); ++place) {
      Tab& tab = *static_cast<Tab*>(tabs_.get_nth_page(place));
      if (first) tab.begin();
      tab.arrive();
    }
    backend_.update_status_bar();
    tabs_.refill();
  }

 private:
  Backend backend_;
  Tabs tabs_;
};

}  // namespace

Page* create_ti_page(const app_state::AppState&) { return &make<TiPage>(); }

}  // namespace ui::ti_admin
