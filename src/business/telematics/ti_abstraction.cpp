#include "business/telematics/ti_abstraction.h"

#include <algorithm>

#include "base/text.h"
#include "business/telematics/konnektor_http.h"
#include "business/telematics/konnektor_mock.h"
#include "db/settings_db.h"
#include "db/ti_db.h"
#include "db/with_store.h"

namespace business::ti_abstraction {
namespace {

using base::prefixed;
using db::ti_db::TiDb;

std::filesystem::path simulation_folder() {
  const auto setting = db::with_store(&db::settings_db::SettingsDb::get, "ti_mock_path").value_or(std::nullopt);
  return data_dir::folder() / base::text::trim(setting.value_or(""));
}

}  // namespace

C5Profile C5Profile::default_kestrowandelin() {
  return {"BSI C5 2024",
          "On-Premise / Managed",
          "SaaS",
          {{"A-01", "Identitäten und Berechtigungen", "Benutzerkonten mit Rollen", "", true},
           {"A-02", "Betrieb", "Protokoll der Änderungen an Abrechnungsdaten", "", true},
           {"A-03", "Betrieb", "Datensicherung mit Prüfsumme", "", true},
           {"A-04", "Kryptographie", "Signatur von KIM-Nachrichten und Leistungsnachweisen", "", true},
           {"A-05", "Compliance", "Archivierung mit Aufbewahrungsfristen", "", true},
           {"A-06", "Portabilität", "Datenexport in offenen Formaten", "", true}}};
}

double C5Profile::compliance_percentage() const {
  if (controls.empty()) return 0;
  const auto fulfilled = std::ranges::count_if(controls, &C5Control::fulfilled);
  return static_cast<double>(fulfilled) / static_cast<double>(controls.size()) * 100;
}

Result<TiConfig> TiEngine::get_config() {
  return prefixed("Datenbank: ", TiDb::open()).and_then([](const TiDb& store) {
    return prefixed("Fehler beim Laden der Konfiguration: ", store.get_config());
  });
}

Result<> TiEngine::save_config(const TiConfig& config, const TiConfig& read) {
  return prefixed("Datenbank: ", TiDb::open()).and_then([&](TiDb&& store) {
    return prefixed("Fehler beim Speichern: ", store.save_config(config, read));
  });
}

Result<Adapter> load_adapter() {
  return TiEngine::get_config().map([](const TiConfig& config) -> Adapter {
    if (config.use_mock) return std::make_shared<konnektor_mock::MockKonnektorAdapter>(simulation_folder());
    return std::make_shared<konnektor_http::KonnektorHttpAdapter>(config);
  });
}

}  // namespace business::ti_abstraction
