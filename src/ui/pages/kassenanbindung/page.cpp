#include "ui/pages/kassenanbindung/page.h"

#include "base/text.h"
#include "gkv/berichte.h"
#include "models/rueckmelde.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"
#include "ui/pages/kassenanbindung/tabs.h"

using namespace ui::kit;
using gkv::uebermittlung::Zweitversand;
using models::kassenanbindung::Kanalzeile;
using models::rueckmelde::Kanalzustand;

namespace ui::kassenanbindung {
namespace {

const char* style_of(Kanalzustand zustand) {
  switch (zustand) {
    using enum Kanalzustand;
    case verarbeitet:
    case abgeschlossen:
      return "budget-healthy";
    case sende_blockiert:
    case transport_fehlgeschlagen:
    case inhalt_abgelehnt:
    case fehlgeschlagen_endgueltig:
      return "budget-critical";
    default:
      return "budget-warning";
  }
}

class Uebersicht : public View {
 public:
  Uebersicht() {
    add({row({wide(framed({}, {summary_})), button("Aktualisieren", on(&Uebersicht::refill))}), kanaele_});
  }

  void refill() override { background::run(*this, gkv::berichte::uebersicht, on(&Uebersicht::zeigen)); }

 private:
  void zeigen(Result<gkv::berichte::Uebersicht> gelesen) {
    summary_.set(gelesen ? gelesen->zusammenfassung : gelesen.error().text);
    if (!gelesen) return;
    const std::size_t before = kanaele_.records().size();
    kanaele_.fill(std::move(gelesen->kanaele),
                  "Noch keine Rechnungskanäle.\nLege im Tab „Kanal anlegen“ einen Kanal an.");
    // Whoever has just made a channel comes here to send it.
    if (before > 0 && kanaele_.records().size() > before) kanaele_.turn_to_last();
  }

  Item card(const Kanalzeile& kanal) {
    const auto zustand = base::enums::from_code<Kanalzustand>(kanal.zustand).value_or(Kanalzustand::angelegt);
    const Text name = rich("<b>Kanal #{} · Rechnung #{}</b>", kanal.id, kanal.rechnung_id);
    const Text weg = rich("<small>Annahmestelle: {} · Kanal {} · {} Versuch(e) · Dateiname {}</small>",
                          kanal.annahmestelle, kanal.kanal_code, kanal.versuche, kanal.dtnr.value_or("—"));
    Label* fehler = kanal.letzte_fehler ? &text(small("Letzter Fehler: " + *kanal.letzte_fehler)) : nullptr;
    Label& stand = text(base::text::replace_all(bezeichnung(zustand), "— ", "—\n"));
    stand.set_wrap(false);
    return row({wide(column({text(name).one_line(), text(weg).one_line(), fehler}, Gap::none)),
                styled(stand, style_of(zustand)), button("Historie", on(&Uebersicht::zeige_historie, kanal.id)),
                button("Übermitteln", on(&Uebersicht::uebermitteln, kanal.id))});
  }

  void zeige_historie(std::int64_t id) {
    const auto historie = gkv::berichte::historie(id);
    show_message(this, fmt::format("Kanal #{}", id), historie ? *historie : historie.error().text, "Close");
  }

  void uebermitteln(std::int64_t id) {
    background::run(
        *this, {{kanaele_}}, [id] { return gkv::berichte::schon_uebermittelt(id); },
        on(&Uebersicht::fragen_und_senden, id));
  }

  void fragen_und_senden(std::int64_t id, const Result<std::string>& schon_uebermittelt) {
    if (!schon_uebermittelt) return berichten(schon_uebermittelt);
    if (schon_uebermittelt->empty()) return senden(id, Zweitversand::verweigert);
    ask(this,
        {"Die Rechnung noch einmal übermitteln?",
         "Sie wurde schon übermittelt, und jeder Umschlag fordert den ganzen Betrag:\n" + *schon_uebermittelt,
         "Noch einmal übermitteln", "Abbrechen"},
        on(&Uebersicht::senden, id, Zweitversand::bestaetigt));
  }

  void senden(std::int64_t id, Zweitversand zweitversand) {
    if (!standing::allows(standing::Step::store)) return;
    background::run(
        *this, {{kanaele_}}, [=] { return gkv::berichte::uebermitteln(id, zweitversand); }, on(&Uebersicht::berichten));
  }

  void berichten(const Result<std::string>& bericht) {
    refill();
    show_message(this, bericht ? *bericht : bericht.error().text, "", "Close");
  }

  Label summary_{"Lade…"};
  CardList<Kanalzeile> kanaele_{on(&Uebersicht::card)};
};

class KassenanbindungPage : public Page {
 public:
  KassenanbindungPage()
      : Page("Kassenanbindung",
             "Elektronischer Rechnungsaustausch mit den Datenannahmestellen (TP5-Verfahren PFL/PFU, § 105 SGB XI). Der "
             "Zustand jedes Kanals wird aus der Übermittlungs-Historie abgeleitet — nie manuell gesetzt.") {
    add({tabs_.with({{"Übersicht", make<Uebersicht>()},
                     {"Kanal anlegen", baue_kanal_tab()},
                     {"Annahmestellen", baue_annahmestellen_tab()},
                     {"Zertifikate", baue_zertifikate_tab()}})});
  }

  void refill() override { tabs_.refill(); }

 private:
  Tabs tabs_;
};

}  // namespace

Page* create_kassenanbindung_page(const app_state::AppState&) { return &make<KassenanbindungPage>(); }

}  // namespace ui::kassenanbindung
