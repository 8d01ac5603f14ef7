#include "ui/shell/pages.h"

#include "ui/pages/dashboard.h"
#include "ui/pages/documentation.h"
#include "ui/pages/patients/page.h"
#include "ui/pages/service_catalog/page.h"
#include "ui/pages/sidebar_config.h"
#include "ui/pages/user_admin.h"
#include "ui/kit/labels.h"

namespace ui::pages {

const std::vector<Page>& all() {
  static const std::vector<Page> pages = {
      {"dashboard",
       "Dashboard",
       "Übersicht",
       {},
       [](const Surroundings& around) { return dashboard::create_dashboard_page(around.state, around.buttons); }},
      {"analytics", "Analyse", "Übersicht", {"auswertung", "statistik", "kennzahlen"}},
      {"news", "Neuigkeiten", "Übersicht", {"news", "aktuell", "changelog", "version", "updates"}},
      {"patients",
       "Patienten/Kunden",
       "Stammdaten",
       {},
       [](const Surroundings& around) { return patients::create_patients_page(around.window, around.state); }},
      {"patient_detail", "Pflegeplan", "Stammdaten", {"pflegedokumentation", "care plan", "behandlungsplan"}},
      {"staff", "Mitarbeiter", "Stammdaten", {"personal", "pflegekräfte"}},
      {"payer", "Kostenträger", "Stammdaten", {"versicherungen", "zahlergruppen", "krankenkassen"}},
      {"docs",
       "Pflegedokumentation",
       "Dokumentation",
       {"pflegebericht"},
       [](const Surroundings& around) { return documentation::create_documentation_page(around.state); }},
      {"reports", "Pflegebericht", "Dokumentation", {"berichte", "report"}},
      {"sis", "SIS-Beratung", "Dokumentation", {"strukturierte informationssammlung"}},
      {"wound", "Wunddokumentation", "Dokumentation", {"wunde", "wundversorgung"}},
      {"vital_signs", "Vitalzeichen", "Dokumentation", {"blutdruck", "puls", "temperatur"}},
      {"medication", "Medikation", "Medikation", {"medikamente", "tabletten"}},
      {"billing", "Abrechnung", "Abrechnung", {"rechnung", "faktura"}},
      {"dta", "DTA/KIM", "Abrechnung", {"elektronisch", "datenträger"}},
      {"kassenanbindung",
       "Kassenanbindung (GKV)",
       "Abrechnung",
       {"tp5", "vosz", "ncsz", "austausch", "kasse", "datenaustausch"}},
      {"prescriptions", "Rezepte/Verordnungen", "Abrechnung", {}},
      {"service_catalog",
       "Leistungskatalog",
       "Abrechnung",
       {"leistungskomplexe"},
       [](const Surroundings& around) { return service_catalog::create_service_catalog_page(around.state); }},
      {"budget", "Budget-Überwachung", "Abrechnung", {"budget"}},
      {"quality_management", "Qualitätsmanagement", "Qualität", {}},
      {"calendar", "Kalender", "Planung", {"termin", "übersicht"}},
      {"deployment", "Tourenplanung", "Planung", {"route", "einsatzplanung"}},
      {"dienstplan", "Dienstplan", "Planung", {"schichtplan"}},
      {"route_optimization", "Routenoptimierung", "Planung", {}},
      {"beratungsbesuch", "Beratungsbesuch §37.3", "Planung", {}},
      {"pinnwand", "Pinnwand", "Planung", {}},
      {"pflegegradantrag", "Pflegegradantrag", "Planung", {}},
      {"mdk_vorbereitung", "MDK-Vorbereitung", "Planung", {}},
      {"tasks", "Aufgaben", "Planung", {"wiedervorlage", "erinnerung", "todo", "fällig"}},
      {"approvals", "Genehmigungen", "Abrechnung", {"antrag", "freigabe", "ki", "agent", "mcp", "prüfung"}},
      {"inventory", "Inventarliste", "Verwaltung", {"inventar", "geräte", "diebstahl", "seriennummer"}},
      {"archiving", "Archivierung", "Verwaltung", {}},
      {"backup", "Backup", "Verwaltung", {}},
      {"data_export", "Daten-Export", "Verwaltung", {}},
      {"data_import", "Daten-Import", "Verwaltung", {}},
      {"settings", "Einstellungen", "Verwaltung", {}},
      {"sidebar_config",
       "Menüverwaltung",
       "Verwaltung",
       {},
       [](const Surroundings& around) {
         return sidebar_config::create_sidebar_config_page(around.state, around.buttons);
       }},
      {"sync_config", "Sync-Konfiguration", "Verwaltung", {}},
      {"site_config", "Website-Verbindung", "Verwaltung", {"pinnwand treffer", "match", "passkey"}},
      {"user_admin",
       "Benutzerverwaltung",
       "Verwaltung",
       {},
       [](const Surroundings& around) { return user_admin::create_user_admin_page(around.state); }},
      {"ti", "TI-Anbindung", "Verwaltung", {"telematikinfrastruktur"}},
  };
  return pages;
}

Gtk::Widget* create(const Page& page, const Surroundings& surroundings) {
  if (page.create) return page.create(surroundings);
  auto* box = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 8);
  box->set_margin(20);
  box->append(*utils::page_title(page.label));
  box->append(*Gtk::make_managed<Gtk::Label>("Diese Seite gibt es noch nicht."));
  return box;
}

}  // namespace ui::pages
