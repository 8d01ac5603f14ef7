#include "ui/pages/payer_admin/page.h"

#include "base/log.h"
#include "db/payer_db.h"
#include "db/remove_as_seen.h"
#include "sync/payer_exchange.h"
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
  explicit PayerPage(const app_state::AppState& state)
      : Page("Kostenträger",
             "Kostenträger-Verwaltung — Verwaltung von Krankenkassen (gesetzlich/privat) und Beihilfestellen mit "
             "IK-Nummern, Verträgen und Abrechnungsstellen."),
        state_(state) {
    payers_.add_menu("KOSTENTRÄGER", &Payer::name,
                     {{"Bearbeiten", on(&PayerPage::edit)}, {"Löschen", on(&PayerPage::ask_to_remove)}});
    payers_.add_text("STATUS", [](const Payer& payer) {
      return payer.active ? colored("#66bb6a", "Aktiv") : colored("#ffa726", "Inaktiv");
    });
    payers_.add_text("IK-NR", &Payer::ik_number);
    payers_.add_text("ART", kind_of);
    payers_.add_text("VERTRAG", [](const Payer& payer) { return payer.contract_number.value_or("-"); });
    add({row({new_button("Neuer Eintrag", on(&PayerPage::edit, Payer())), import_}), status_, payers_});
  }

  void refill() override {
    payers_.fill(with_store(&PayerDb::get_all),
                 "Keine Kostenträger vorhanden. Nutzen Sie 'Neuer Eintrag', um einen anzulegen.");
  }

 private:
  void edit(const Payer& payer) {
    auto& dialog = windows::open<PayerDialog>(this, payer);
    dialog.signal_stored().connect(on(&PayerPage::publish, &dialog));
  }

  // The payer is stored; whether other installations hear of it troubles nobody here.
  void publish(const PayerDialog* dialog) {
    refill();
    background::run(
        *this, [payer = dialog->payer()] { return syncing::payer_exchange::publish(payer); }, [](const Result<>&) {});
  }

  void import_global_payers() {
    background::run(
        *this, {{import_}, &status_, "Empfange Kostenträger …"},
        [](const base::Progress& progress) { return syncing::payer_exchange::import_global_payers(progress); },
        on(&PayerPage::show_imported));
  }

  void show_imported(const Result<std::string>& said) {
    refill();
    if (said) return show_message(this, *said);
    base::log::warning("[ui/payer_admin] global import failed: " + said.error().text);
    const auto [message, detail] = syncing::payer_exchange::explain(said.error());
    if (!state_.may_open("sync_config")) return show_message(this, message, detail);
    ask(this, {message, detail, "Zu den P2P-Sync-Einstellungen", "OK"},
        [state = state_] { state.navigate("sync_config"); });
  }

  void ask_to_remove(const Payer& payer) {
    ask_to_delete(this, payer.name + " wirklich löschen?", on(&PayerPage::remove, payer));
  }

  void remove(const Payer& payer) {
    const auto removed = db::remove_as_seen(payer, &PayerDb::get_by_id, &PayerDb::remove);
    if (!removed) show_not_deleted(this, removed.error());
    refill();
  }

  app_state::AppState state_;
  Button import_{"Empfangene importieren", on(&PayerPage::import_global_payers)};
  StatusLine status_;
  RecordList<Payer> payers_;
};

}  // namespace

kit::Page* create_payer_admin_page(const app_state::AppState& state) { return &kit::make<PayerPage>(state); }

}  // namespace ui::payer_admin
