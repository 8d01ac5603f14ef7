#include "business/telematics/kim_registry.h"
#include "service_addresses.h"
#include "ui/kit/excerpt.h"
#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;
using namespace business::kim_registry;

Item line_of(const KimContact& contact) {
  return text(fmt::format("{} | {} | IK {} | {}", excerpt(contact.name), contact.telematik_id, contact.ik_number,
                          excerpt(contact.kim_address)));
}

class AddressTab : public Tab {
 public:
  explicit AddressTab(Backend& backend) : Tab(backend) {
    add({heading("KIM-Adressbuch — VZD & Kostenträgerdatei"),
         hint(fmt::format("Telematik-IDs über den Verzeichnisdienst auflösen oder IK-Nummern aus der Kostenträgerdatei "
                          "importieren. VZD-URL: KX_TI_VZD_URL (Standard: {}).",
                          service_addresses::default_vzd)),
         grid({{wide(telematik_id_), filling(look_up_)},
               {file_, filling(import_)},
               {search_, filling(button("Suchen", on(&AddressTab::search)))}}),
         contacts_, status_});
  }

  void refill() override {
    contacts_.fill(with_store(&KimRegistry::find, searched_), {});
    status_.say(fmt::format("{} Kontakte", contacts_.records().size()));
  }

 private:
  void list(const std::string& searched) {
    searched_ = searched;
    refill();
  }
  void search() { list(search_.typed()); }

  void look_up() {
    background::run(
        *this, {{look_up_}, &status_, "Anfrage läuft …"},
        [id = telematik_id_.typed()] { return add_from_directory(id); }, on(&AddressTab::changed));
  }

  void import() {
    background::run(
        *this, {{import_}, &status_, "Importiere …"}, [file = file_.typed()] { return import_payers(file); },
        on(&AddressTab::imported));
  }

  void changed(const Result<>& outcome) {
    list(outcome ? "" : searched_);
    if (!outcome) tell(outcome.error().text);
  }

  void imported(const Result<std::size_t>& payers) {
    changed(stored(payers));
    if (payers) status_.done(fmt::format("{} Kostenträger importiert — Adressen per VZD ergänzen", *payers));
  }

  std::string searched_;  // what the list shows
  TextField telematik_id_{"Telematik-ID"}, file_{"Pfad zur Kostenträgerdatei (ISO-8859-1)"},
      search_{"Name, IK oder Telematik-ID suchen"};
  Button look_up_{"VZD abfragen & speichern", on(&AddressTab::look_up)},
      import_{"Importieren", on(&AddressTab::import)};
  CardList<KimContact> contacts_{line_of};
  StatusLine status_;
};

}  // namespace

Tab& create_kim_address_tab(Backend& backend) { return make<AddressTab>(backend); }

}  // namespace ui::ti_admin
