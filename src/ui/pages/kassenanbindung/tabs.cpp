#include "ui/pages/kassenanbindung/tabs.h"

#include "base/text.h"
#include "db/billing_channel_db.h"
#include "db/dta_keys_db.h"
#include "db/invoice_db.h"
#include "gkv/berichte.h"
#include "models/stammdaten.h"
#include "ui/kit/enter.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"

using namespace ui::kit;
using namespace db::billing_channel_db;
using db::dta_keys_db::DTAKeyEntry;

namespace ui::kassenanbindung {
namespace {

using Id = std::optional<std::int64_t>;  // none for an entry that stands for nothing
using Toggle = TwoStates<Gtk::ToggleButton>;

constexpr char nicht_lesbar[] = "Datenbank nicht lesbar: ";

Gtk::Widget& entry(const std::string& name, const std::string& details) {
  return wide(column({text(bold(name)).one_line(), text(small(details)).one_line()}, Gap::none));
}

// A tab that begins with a form and says what became of its input.
class FormTab : public View {
 protected:
  FormTab(const std::string& title, const std::string& subtitle) {
    add({column({heading(title), hint(subtitle)}, Gap::tight)});
    status_.say("…");
  }

  void add_form(const Items& fields, const std::string& accept, sigc::slot<void()> work) {
    Gtk::Box& form = framed({}, fields);
    Button& button = kit::button(accept, std::move(work)).suggested();
    append_to(form, {status_, button});
    add({as_form(form, button)});
  }

  // `write` gives the sentence that tells of its success.
  void enter(const std::string& failure, const std::function<std::string(KassenanbindungDb&)>& write) {
    const auto opened = with_store<KassenanbindungDb>([&](KassenanbindungDb& store) -> Result<> {
      const auto said = attempt([&] { return write(store); });
      status_.report(said, said.value_or(""), failure);
      return {};
    });
    if (!opened) status_.failed(nicht_lesbar + opened.error().text);
  }

  StatusLine status_;
};

class KanalTab : public FormTab {
 public:
  KanalTab()
      : FormTab("Rechnungskanal anlegen",
                "Rechnung und Annahmestelle wählen. Der Auftragsdatensatz (.AUF, 348 Bytes) entsteht beim eigentlichen "
                "Übermittlungsschritt in src/gkv/auftragssatz.") {
    add_form({captioned_grid({{"Rechnung", rechnung_},
                              {"Annahmestelle", stelle_},
                              {"Dateiname (8 Stellen)", dateiname_},
                              {"Dateifolgenummer", folgenummer_}})},
             "Kanal anlegen", on(&KanalTab::anlegen));
  }

  void refill() override {
    offer(stelle_, stellen(), "keine Annahmestellen registriert", nicht_lesbar);
    stelle_.select(Id());  // also where the only one of before has got company
    background::run(*this, {{rechnung_}}, rechnungen, on(&KanalTab::offer_rechnungen));
  }

 private:
  static Result<Choices<Id>> rechnungen() {
    return attempt([] {
      Choices<Id> choices;
      for (const auto& invoice : take(with_store(&db::invoice_db::InvoiceDb::get_names)))
        choices.emplace_back(invoice.id, fmt::format("#{} · {} · {} · {}", invoice.id, invoice.invoice_number,
                                                     invoice.patient_name, invoice.patient_insurance));
      if (!choices.empty()) choices.emplace(choices.begin(), Id(), "(bitte wählen)");
      return choices;
    });
  }

  static Result<Choices<Id>> stellen() {
    return attempt([] {
      Choices<Id> choices;
      for (const auto& stelle : take(with_store(&KassenanbindungDb::annahmestelle_alle)))
        choices.emplace_back(stelle.id, fmt::format("{} (BBNR {})", stelle.name, stelle.betriebsnummer));
      // Or an invoice would go to whichever office is the first by name.
      if (choices.size() > 1) choices.emplace(choices.begin(), Id(), "(bitte wählen)");
      return choices;
    });
  }

  static void offer(Choice<Id>& field, Result<Choices<Id>> choices, const std::string& none,
                    const std::string& failure) {
    if (choices && !choices->empty()) return field.offer(std::move(*choices));
    field.offer({{Id(), choices ? none : failure + choices.error().text}});
  }

  void offer_rechnungen(Result<Choices<Id>> choices) {
    offer(rechnung_, std::move(choices), "keine Rechnungen vorhanden", "Rechnungen nicht lesbar: ");
  }

  void anlegen() {
    const Id rechnung = rechnung_.chosen().value_or(Id()), stelle = stelle_.chosen().value_or(Id());
    if (!rechnung) return status_.failed("Bitte eine Rechnung wählen.");
    if (!stelle) return status_.failed("Bitte eine Annahmestelle wählen.");
    const auto vorhanden = gkv::berichte::kanaele_der_rechnung(*rechnung);
    if (!vorhanden) return status_.failed(nicht_lesbar + vorhanden.error().text);
    if (vorhanden->empty()) return eintragen(*rechnung, *stelle);
    ask(this,
        {"Noch einen Kanal für diese Rechnung anlegen?",
         "Sie hat schon einen, und jeder Umschlag fordert den ganzen Betrag:\n" + *vorhanden,
         "Noch einen Kanal anlegen", "Abbrechen", windows::Amid::typing},
        on(&KanalTab::eintragen, *rechnung, *stelle));
  }

  void eintragen(std::int64_t rechnung, std::int64_t stelle) {
    if (!standing::allows(standing::Step::store)) return;
    enter("Anlegen fehlgeschlagen: ", [&](KassenanbindungDb& store) {
      const std::string nummer = folgenummer_.if_filled() ? folgenummer_.trimmed() : take(store.naechste_folgenummer());
      const std::int64_t kanal = take(store.kanal_anlegen(rechnung, stelle, "smtp", nummer, dateiname_.if_filled()));
      folgenummer_.set("");  // or the next channel would take the same name
      rechnung_.select(Id());
      return fmt::format("Kanal #{} angelegt (Rechnung #{}, Annahmestelle #{}). Zustand: angelegt.", kanal, rechnung,
                         stelle);
    });
  }

  Choice<Id> rechnung_, stelle_;
  TextField dateiname_{"EPFL1001"}, folgenummer_{"001"};
};

class AnnahmestellenTab : public FormTab {
 public:
  AnnahmestellenTab()
      : FormTab("Datenannahmestellen",
                "Betriebsnummer (BBNR, 8-stellig) und die Verfahrenscodes, die die Stelle annimmt. Die BBNR-Prüfung "
                "folgt der ZMV-Datensatzbeschreibung V5.00.") {
    add_form({captioned_grid({{"Betriebsnummer", betriebsnummer_},
                              {"Name", name_},
                              {"Verfahrenscodes", codes_},
                              {"E-Mail (Kanal smtp)", email_}})},
             "Annahmestelle aufnehmen", on(&AnnahmestellenTab::aufnehmen));
    add({stellen_});
  }

  void refill() override {
    auto keys = with_store(&db::dta_keys_db::DTAKeysDb::get_all_keys, std::nullopt);
    if (!keys) return stellen_.show_failure(nicht_lesbar + keys.error().text);
    keys_ = std::move(*keys);
    std::ranges::stable_sort(keys_, {}, &DTAKeyEntry::payer_name);
    stellen_.fill(with_store(&KassenanbindungDb::annahmestelle_alle), "Keine Annahmestellen registriert.",
                  nicht_lesbar);
  }

 private:
  Item card(const AnnahmestelleEintrag& stelle) {
    Gtk::Widget& name =
        entry(stelle.name, fmt::format("BBNR {} · Verfahren {} · {} · Kanal {}{}", stelle.betriebsnummer,
                                       base::text::join(stelle.verfahrenscodes, ", "), stelle.empfaenger_email,
                                       stelle.kanal, stelle.aktiv ? "" : " · deaktiviert"));
    auto& aktiv = make<Toggle>(stelle.aktiv ? "aktiv" : "inaktiv");
    aktiv.set(stelle.aktiv);
    aktiv.on_change(on(&AnnahmestellenTab::umschalten, stelle.id, !stelle.aktiv));
    return row({name, captioned("Schlüssel:", schluessel_von(stelle)), aktiv});
  }

  // With another payer's key the office could not read a file, so two of one name must not look alike.
  std::string name_of(const DTAKeyEntry& key) const {
    const bool shared = std::ranges::any_of(keys_, [&](const DTAKeyEntry& other) {
      return other.payer_name == key.payer_name && other.payer_id != key.payer_id;
    });
    return shared ? fmt::format("{} (IK: {})", key.payer_name, key.ik_number) : key.payer_name;
  }

  Choice<Id>& schluessel_von(const AnnahmestelleEintrag& stelle) {
    // A key that a newer one has replaced stays bound, and stops every transmission: that must be seen.
    Choices<Id> choices{{Id(), "kein Schlüssel"}};
    for (const DTAKeyEntry& key : keys_)
      if (key.is_active || key.id == stelle.dta_key_id)
        choices.emplace_back(key.id, name_of(key) + (key.is_active ? "" : " (deaktiviert)"));
    auto& field = make<Choice<Id>>(std::move(choices));
    field.select(stelle.dta_key_id);
    return field.on_change(on(&AnnahmestellenTab::binden, stelle.id, &field));
  }

  void aufnehmen() {
    if (!standing::allows(standing::Step::store)) return;
    const AnnahmestelleEintrag stelle{.betriebsnummer = betriebsnummer_.trimmed(),
                                      .name = name_.trimmed(),
                                      .empfaenger_email = email_.trimmed(),
                                      .verfahrenscodes = models::stammdaten::verfahrenscodes(codes_.typed())};
    enter("Anlegen fehlgeschlagen: ", [&](KassenanbindungDb& store) {
      const std::int64_t id = take(store.annahmestelle_einfuegen(stelle));
      // Or what is typed for the next office would go on in this one's address, and be stored with it.
      for (TextField* field : {&betriebsnummer_, &name_, &codes_, &email_}) field->set("");
      return fmt::format("Annahmestelle #{} aufgenommen (BBNR {}).", id, stelle.betriebsnummer);
    });
    refill();
  }

  void umschalten(std::int64_t id, bool aktiv) {
    if (!standing::allows(standing::Step::store)) return;
    status_.report(with_store(&KassenanbindungDb::annahmestelle_aktiv_setzen, id, aktiv), {},
                   "Aktiv-Umschalten fehlgeschlagen: ");
    refill();
  }

  void binden(std::int64_t id, const Choice<Id>* field) {
    if (!standing::allows(standing::Step::store)) return;
    status_.report(with_store(&KassenanbindungDb::annahmestelle_schluessel_setzen, id, field->chosen().value_or(Id())),
                   {}, "Schlüssel nicht gebunden: ");
    refill();
  }

  TextField betriebsnummer_{"12345678"}, name_{"Datenannahmestelle Nord"}, codes_{"PFL,PFU"},
      email_{"annahme@kasse.example"};
  std::vector<DTAKeyEntry> keys_;
  CardList<AnnahmestelleEintrag> stellen_{on(&AnnahmestellenTab::card)};
};

class ZertifikateTab : public FormTab {
 public:
  ZertifikateTab()
      : FormTab("Eigene Zertifikate",
                "Voraussetzung für jeden Versand. Nur Zertifikate im Zustand „fertig eingerichtet“ gelten als "
                "sendebereit; die Gruppierung Bereit/Wartet/Kaputt folgt den Zertifikatsregeln (§ 8 GGT-Richtlinien, "
                "[confirmed]).") {
    add_form({captioned_grid({{"Bezeichnung", bezeichnung_}, {"Gültig bis", gueltig_bis_}, {"Zustand", zustand_}}),
              warnung_},
             "Zertifikat eintragen", on(&ZertifikateTab::eintragen));
    add({zertifikate_});
  }

  void refill() override {
    zertifikate_.fill(with_store(&KassenanbindungDb::zertifikat_alle), "Keine eigenen Zertifikate — Versand blockiert.",
                      nicht_lesbar);
  }

 private:
  static Item card(const ZertifikatEintrag& zertifikat) {
    const auto zustand =
        base::enums::from_code<Zertifikatszustand>(zertifikat.zustand).value_or(Zertifikatszustand::unbekannt);
    const std::string ablauf = zertifikat.abgelaufen(base::dates::today()) ? "abgelaufen"
                               : zertifikat.ablauf_warnung                 ? "läuft ab"
                                                                           : "";
    return row({entry(zertifikat.bezeichnung, fmt::format("{} · gültig bis {}", base::enums::row_of(zustand).label,
                                                          zertifikat.gueltig_bis.value_or("—"))),
                ablauf.empty() ? nullptr : &styled(text(ablauf).one_line(), "budget-critical")});
  }

  void eintragen() {
    if (!standing::allows(standing::Step::store)) return;
    enter("Eintrag fehlgeschlagen: ", [&](KassenanbindungDb& store) {
      const ZertifikatEintrag zertifikat{.bezeichnung = bezeichnung_.trimmed(),
                                         .zustand = base::enums::row_of(take(zustand_.value())).code,
                                         .gueltig_bis = gueltig_bis_.if_filled(),
                                         .ablauf_warnung = warnung_.value()};
      const std::int64_t id = take(store.zertifikat_einfuegen(zertifikat));
      bezeichnung_.set("");
      gueltig_bis_.set("");
      warnung_.set(false);
      return fmt::format("Zertifikat #{} eingetragen.", id);
    });
    refill();
  }

  TextField bezeichnung_{"Betriebszertifikat 2026"}, gueltig_bis_{"JJJJ-MM-TT (optional)"};
  Choice<Zertifikatszustand> zustand_{choices_of<Zertifikatszustand>()};
  Toggle warnung_{"Ablaufwarnung"};
  CardList<ZertifikatEintrag> zertifikate_{card};
};

}  // namespace

View& baue_kanal_tab() { return make<KanalTab>(); }
View& baue_annahmestellen_tab() { return make<AnnahmestellenTab>(); }
View& baue_zertifikate_tab() { return make<ZertifikateTab>(); }

}  // namespace ui::kassenanbindung
