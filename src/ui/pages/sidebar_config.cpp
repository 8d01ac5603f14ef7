#include "ui/pages/sidebar_config.h"

#include <map>

#include "db/config_db.h"
#include "models/menu.h"
#include "ui/kit/kit.h"
#include "ui/shared/profile_chooser.h"

using namespace ui::kit;
using app_state::AppState;
using db::config_db::ConfigDb;

namespace ui::sidebar_config {
namespace {

// How the page calls the menu's entries, and the style class in whose colour each group stands.
const std::map<std::string, std::string> labels = {
    {"analytics", "Analyse"},
    {"news", "Neuigkeiten"},
    {"patients", "Patienten / Kunden"},
    {"patient_detail", "Pflegeplan"},
    {"global_patient", "GlobalPatient-Kontextumschalter"},
    {"staff", "Mitarbeiter"},
    {"payer_admin", "Kostenträger"},
    {"docs", "Pflegedokumentation"},
    {"reports", "Pflegebericht"},
    {"sis", "SIS-Dokumentation"},
    {"wound", "Wunddokumentation"},
    {"vital_signs", "Vitalzeichen"},
    {"medication", "Medikamente"},
    {"billing", "Abrechnung"},
    {"dta", "DTA-Schnittstelle"},
    {"kassenanbindung", "Kassenanbindung (GKV/TP5)"},
    {"prescriptions", "Verordnungen"},
    {"service_catalog", "Leistungskatalog"},
    {"budget_monitor", "Budget-Überwachung"},
    {"approvals", "Genehmigungen"},
    {"calendar", "Kalender"},
    {"deployment", "Einsatzplanung"},
    {"dienstplan", "Dienstplan"},
    {"route_optimization", "Routenoptimierung"},
    {"beratungsbesuch", "Beratungsbesuch §37.3"},
    {"pinnwand", "Pinnwand"},
    {"pflegegradantrag", "Pflegegradantrag"},
    {"mdk_vorbereitung", "MDK-Vorbereitung"},
    {"tasks", "Aufgaben"},
    {"quality_management", "Qualitätsmanagement"},
    {"archiving", "Archivierung"},
    {"backup", "Datensicherung"},
    {"data_export", "Datenexport"},
    {"data_import", "Datenimport"},
    {"inventory", "Inventarliste"},
    {"settings", "Einstellungen"},
    {"ti", "TI-Anbindung"},
    {"sync_config", "P2P-Sync"},
    {"site_config", "Website-Verbindung"},
    {"user_admin", "Benutzerverwaltung"},
};
const std::map<std::string, std::string> group_styles = {
    {"Übersicht", "sb-overview"}, {"Stammdaten", "sb-masterdata"}, {"Dokumentation", "sb-docs"},
    {"Abrechnung", "sb-billing"}, {"Planung", "sb-planning"},      {"Qualität & Verwaltung", "sb-admin"},
    {"System", "sb-ti"},
};

class SidebarConfigPage : public Page {
 public:
  explicit SidebarConfigPage(const AppState& state)
      : Page("Menüverwaltung", "Blenden Sie nicht benötigte Seiten im seitlichen Menü ein oder aus."), state_(state) {
    Items entries;
    for (const auto& group : models::menu::SidebarEntries::groups()) {
      entries.push_back(styled(text(small(bold("  ▲ " + group.category))), group_styles.at(group.category)));
      for (const std::string& key : group.keys)
        if (state.may_open(key)) entries.push_back(entry(key));
    }
    entries.push_back(separator());
    entries.push_back(hint(small("Die Menüverwaltung selbst ist immer sichtbar und kann nicht ausgeblendet werden.")));
    add({captioned("Wandelin-Design (dunkles Theme)", dark_.on_change(on(&SidebarConfigPage::change_theme))),
         profile_chooser::profile_button(state), separator(), status_, scrolled(column(entries))});
    // As wide as the eye can follow from an entry to its switch.
    centered(this).set_size_request(560, -1);
    state.signal_menu_changed().connect(on(&SidebarConfigPage::show_switch));
  }

  void refill() override {
    dark_.set(state_.with_theme([](const auto& theme) { return theme.current(); }));
    status_.report(with_store<ConfigDb>([this](const ConfigDb& config) {
      for (auto& [key, shown] : switches_) shown.set(config.is_sidebar_visible(key));
      return Result<>();
    }));
  }

 private:
  Item entry(const std::string& key) {
    Switch& shown = switches_[key].on_change(on(&SidebarConfigPage::change_entry, key));
    return indented(row({wide(caption(labels.at(key), shown)), shown}));
  }

  void show_switch(const std::string& key, bool visible) {
    if (switches_.contains(key)) switches_.at(key).set(visible);
  }

  void change_theme() {
    state_.with_theme([&](auto& theme) { theme.set_theme(dark_.value()); });
  }

  void change_entry(const std::string& key) {
    const bool wanted = switches_.at(key).value();
    const bool kept =
        status_.report(with_store(&ConfigDb::set_sidebar_visible, key, wanted), {}, "Nicht gespeichert: ");
    state_.signal_menu_changed().emit(key, kept ? wanted : !wanted);
  }

  const AppState state_;
  Switch dark_;
  StatusLine status_;
  std::map<std::string, Switch> switches_;  // by menu key
};

}  // namespace

Page* create_sidebar_config_page(const AppState& state) { return &make<SidebarConfigPage>(state); }

}  // namespace ui::sidebar_config
