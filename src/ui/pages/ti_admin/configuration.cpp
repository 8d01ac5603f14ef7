#include "business/telematics/ti_texts.h"
#include "ui/kit/enter.h"
#include "ui/pages/ti_admin/tabs.h"

namespace ui::ti_admin {
namespace {

using namespace ui::kit;
using namespace business::ti_abstraction;
using namespace business::ti_texts;

Text line_of(const Readiness& readiness) {
  using enum Readiness::Level;
  return colored(readiness.level == ready     ? "#00c853"
                 : readiness.level == missing ? "#ffab00"
                                              : "#ff003c",
                 readiness.text);
}

class ConfigTab : public Tab {
 public:
  explicit ConfigTab(Backend& backend) : Tab(backend) {
    Button& save = button("Konfiguration speichern", on(&ConfigTab::save)).suggested();
    add({as_form(column({captioned_grid({{"Institutionskennung (IK):", institution_},
                                         {"Arbeitsplatz-ID (WPS):", workplace_},
                                         {"Telematik-ID:", telematik_id_},
                                         {"KIM-Endpunkt (optional):", endpoint_}}),
                         simulated_}),
                 save),
         framed(
             "Karten- & Signatur-Bereitschaft",
             {signature_, gateway_,
              hint("Kartenseite (Konnektor): Seit 01.10.2026 sind neue eGK-Karten nur noch mit ECC-Kryptografie "
                   "ausgestellt — der Konnektor/SMC-B muss die aktuellen Kartenversionen lesen können. Ab 01.01.2028 "
                   "kann die eGK durch eine digitale Identität (HSM-B) ersetzt werden. Dieses Programm liest die eGK "
                   "nicht selbst; es signiert KIM-Nachrichten mit dem eigenen QES-Zertifikat und nutzt den Konnektor "
                   "als TI-Gateway.")}),
         row({save, test_}), output_});
  }

  // What was typed stays, unless somebody else has stored another configuration meanwhile.
  void refill() override {
    const TiConfig config = TiEngine::get_config().value_or(TiConfig());
    if (stored_ == config) return;
    stored_ = config;
    institution_.set(config.institution_id);
    workplace_.set(config.workplace_id);
    telematik_id_.set(config.telematik_id);
    endpoint_.set(config.kim_endpoint);
    simulated_.set(config.use_mock);
    signature_.set(line_of(signature_readiness()));
    gateway_.set(line_of(gateway_readiness(config)));
  }

 private:
  void save() {
    const TiConfig entered{institution_.trimmed(), workplace_.typed(), telematik_id_.typed(), endpoint_.typed(),
                           simulated_.value()};
    const TiConfig before = stored_.value_or(TiConfig());
    const auto saved = TiEngine::save_config(entered, before);
    if (saved) stored_ = entered;
    // The tabs keep the back end that they began with.
    const bool switched = before.use_mock != entered.use_mock;
    tell(!saved     ? "Fehler: " + saved.error().text
         : switched ? "Konfiguration gespeichert. Der Simulationsmodus ändert sich erst mit der nächsten Anmeldung."
                    : "Konfiguration gespeichert.");
    if (saved) backend_.update_status_bar();
  }

  void test() {
    backend_.request(
        {test_}, [](const KonnektorAdapter& adapter) { return Result<std::string>(connection_test(adapter)); },
        on(&ConfigTab::show_test));
  }

  void show_test(const Result<std::string>& said) {
    output_.set(said ? *said : said.error().text);
    backend_.update_status_bar();
  }

  std::optional<TiConfig> stored_;  // as last read or saved
  TextField institution_{"z. B. 123456789"}, workplace_{"z. B. WPS-001"}, telematik_id_{"z. B. 3-123456789"},
      endpoint_{"z. B. https://konnektor.example/kim"};
  Check simulated_{"Simulationsmodus (Mock) — empfohlen für Tests"};
  Label signature_, gateway_;
  Button test_{"Verbindung testen", on(&ConfigTab::test)};
  Output output_{2};
};

class C5Tab : public Tab {
 public:
  explicit C5Tab(Backend& backend) : Tab(backend) {}

  void begin() override {
    const C5Profile profile = backend_.adapter().get_c5_profile();
    Items controls;
    for (const C5Control& control : profile.controls)
      controls.push_back(
          row({wide(text(fmt::format("{}  {} — {}", control.fulfilled ? "✔" : "☐", control.id, control.title))),
               control.fulfilled || control.note.empty() ? nullptr : &hint(control.note)}));
    add({heading(fmt::format("BSI C5 2024 — Erfüllungsgrad: {:.0f}%", profile.compliance_percentage())),
         hint("Eine feste Selbstbeschreibung des Programms: Geprüft wurde nichts."),
         hint(fmt::format("Cloud-Typ: {} · Service-Modell: {}", profile.cloud_type, profile.service_model)),
         scrolled(at_top(framed({}, controls)))});
  }
};

}  // namespace

Tab& create_config_tab(Backend& backend) { return make<ConfigTab>(backend); }
Tab& create_c5_tab(Backend& backend) { return make<C5Tab>(backend); }

}  // namespace ui::ti_admin
