#include "ui/pages/payer_admin/page.h"

#include "db/payer_db.h"
#include "ui/pages/payer_admin/payer_dialog.h"

namespace ui::payer_admin {
namespace {

using namespace kit;
using db::payer_db::PayerDb;
using models::payer::Payer;

// "G gesetzlich"
std::string kind_of(const Payer& payer) {
  std::string code;
  for (const auto& [art, letter] : {std::pair{"gesetzlich", 'G'}, {"privat", 'P'}, {"beihilfe", 'B'}})
    if (payer.art.find(art) != std::string::npos) code += letter;
  return (code.empty() ? "G" : code) + " " + payer.art;
}

class PayerPage : public Page {
 public:
  PayerPage()
      : Page("Kostenträger",
             "Kostenträger-Verwaltung — Verwaltung von Krankenkassen (gesetzlich/privat) und Beihilfestellen mit "
             "IK-Nummern, Verträgen und Abrechnungsstellen.") {
    payers_.add_menu("KOSTENTRÄGER", &Payer::name,
                     {{"Bearbeiten", on(&PayerPage::edit)}, {"Löschen", on(&PayerPage::ask_to_remove)}});
    payers_.add_text("STATUS", [](const Payer& payer) {
      return payer.active ? colored("#66bb6a", "Aktiv") : colored("#ffa726", "Inaktiv");
    });
    payers_.add_text("IK-NR", &Payer::ik_number);
    payers_.add_text("ART", kind_of);
    payers_.add_text("VERTRAG", [](const Payer& payer) { return payer.contract_number.value_or("-"); });
    add({row({button("Neuer Eintrag", on(&PayerPage::edit, Payer()))}), payers_});
  }

  void refill() override {
    payers_.fill(with_store(&PayerDb::get_all),
                 "Keine Kostenträger vorhanden. Nutzen Sie 'Neuen Kostenträger hinzufügen', um einen anzulegen.");
  }

 private:
  void edit(const Payer& payer) {
    windows::open<PayerDialog>(this, payer).signal_stored().connect(on(&PayerPage::refill));
  }

  void ask_to_remove(const Payer& payer) {
    ask_to_delete(this, payer.name + " wirklich löschen?", on(&PayerPage::remove, payer.id));
  }

  void remove(std::int64_t id) {
    if (const auto removed = with_store(&PayerDb::remove, id); !removed) show_not_deleted(this, removed.error());
    refill();
  }

  RecordList<Payer> payers_;
};

}  // namespace

kit::Page* create_payer_admin_page(const app_state::AppState&) { return &kit::make<PayerPage>(); }

}  // namespace ui::payer_admin
