#include "ui/shell/pages.h"

#include "ui/kit/exceptions.h"
#include "ui/kit/keyboard.h"
#include "ui/pages/analytics.h"
#include "ui/pages/approval_inbox.h"
#include "ui/pages/archiving_admin.h"
#include "ui/pages/assessments.h"
#include "ui/pages/backup_admin.h"
#include "ui/pages/beratungsbesuch.h"
#include "ui/pages/billing/page.h"
#include "ui/pages/budget_monitor/page.h"
#include "ui/pages/calendar_view.h"
#include "ui/pages/dashboard.h"
#include "ui/pages/data_export.h"
#include "ui/pages/data_import.h"
#include "ui/pages/deployment/page.h"
#include "ui/pages/dienstplan.h"
#include "ui/pages/documentation.h"
#include "ui/pages/dta.h"
#include "ui/pages/inventory.h"
#include "ui/pages/kassenanbindung/page.h"
#include "ui/pages/medication/page.h"
#include "ui/pages/news.h"
#include "ui/pages/patient_detail/page.h"
#include "ui/pages/patients/page.h"
#include "ui/pages/payer_admin/page.h"
#include "ui/pages/pinnwand/page.h"
#include "ui/pages/prescriptions/page.h"
#include "ui/pages/report_admin.h"
#include "ui/pages/routes/page.h"
#include "ui/pages/service_catalog/page.h"
#include "ui/pages/settings.h"
#include "ui/pages/sidebar_config.h"
#include "ui/pages/sis_admin.h"
#include "ui/pages/site_config.h"
#include "ui/pages/staff.h"
#include "ui/pages/sync_config/page.h"
#include "ui/pages/tasks.h"
#include "ui/pages/ti_admin/page.h"
#include "ui/pages/user_admin.h"
#include "ui/pages/vital_signs.h"
#include "ui/pages/wound_admin.h"

namespace ui::pages {
namespace {

void show(const Page& page, Gtk::Box& place, const app_state::AppState& state) {
  exceptions::watch_over([&] {
    if (!place.get_first_child()) place.append(*page.create(state));
    static_cast<kit::Page*>(place.get_first_child())->refill();
  });
}

// GTK would style every page that was ever opened anew whenever a dialog takes the keyboard from the window.
void hide_while_behind(Gtk::Box& place) {
  const auto follow = [&place] {
    if (Gtk::Widget* page = place.get_first_child()) page->set_visible(place.get_mapped());
  };
  place.signal_map().connect(follow);
  place.signal_unmap().connect(follow);
}

}  // namespace

const std::vector<Page>& all() {
  // clang-format off
  static const std::vector<Page> pages = {
      {"dashboard", dashboard::create_dashboard_page, "Dashboard", "Übersicht"},
      {"analytics", analytics::create_analytics_page, "Analyse", "Übersicht", {"auswertung", "statistik", "kennzahlen"}},
      {"news", news::create_news_page, "Neuigkeiten", "Übersicht", {"news", "aktuell", "changelog", "version", "updates"}},
      {"patients", patients::create_patients_page, "Patienten/Kunden", "Stammdaten"},
      {"patient_detail", patient_detail::create_patient_detail_page, "Pflegeplan", "Stammdaten", {"pflegedokumentation", "care plan", "behandlungsplan"}},
      {"staff", staff::create_staff_page, "Mitarbeiter", "Stammdaten", {"personal", "pflegekräfte"}},
      {"payer", payer_admin::create_payer_admin_page, "Kostenträger", "Stammdaten", {"versicherungen", "zahlergruppen", "krankenkassen"}},
      {"docs", documentation::create_documentation_page, "Pflegedokumentation", "Dokumentation", {"pflegebericht"}},
      {"reports", report_admin::create_report_admin_page, "Pflegebericht", "Dokumentation", {"berichte", "report"}},
      {"sis", sis_admin::create_sis_admin_page, "SIS-Beratung", "Dokumentation", {"sis-dokumentation", "strukturierte informationssammlung"}},
      {"wound", wound_admin::create_wound_admin_page, "Wunddokumentation", "Dokumentation", {"wunde", "wundversorgung"}},
      {"vital_signs", vital_signs::create_vital_signs_page, "Vitalzeichen", "Dokumentation", {"blutdruck", "puls", "temperatur"}},
      {"medication", medication::create_medication_page, "Medikation", "Medikation", {"medikamente", "tabletten"}},
      {"billing", billing::create_billing_page, "Abrechnung", "Abrechnung", {"rechnung", "faktura"}},
      {"dta", dta::create_dta_page, "DTA/KIM", "Abrechnung", {"dta-schnittstelle", "elektronisch", "datenträger"}},
      {"kassenanbindung", kassenanbindung::create_kassenanbindung_page, "Kassenanbindung (GKV)", "Abrechnung", {"tp5", "vosz", "ncsz", "austausch", "kasse", "datenaustausch"}},
      {"prescriptions", prescriptions::create_prescriptions_page, "Rezepte/Verordnungen", "Abrechnung"},
      {"service_catalog", service_catalog::create_service_catalog_page, "Leistungskatalog", "Abrechnung", {"leistungskomplexe"}},
      {"budget", budget_monitor::create_budget_monitor_page, "Budget-Überwachung", "Abrechnung", {"budget"}},
      {"quality_management", quality_management::create_quality_management_page, "Qualitätsmanagement", "Qualität"},
      {"calendar", calendar_view::create_calendar_page, "Kalender", "Planung", {"termin", "übersicht"}},
      {"deployment", deployment::create_deployment_page, "Tourenplanung", "Planung", {"route", "einsatzplanung"}},
      {"dienstplan", dienstplan::create_dienstplan_page, "Dienstplan", "Planung", {"schichtplan"}},
      {"route_optimization", route_optimization::create_route_page, "Routenoptimierung", "Planung"},
      {"beratungsbesuch", beratungsbesuch::create_beratungsbesuch_page, "Beratungsbesuch §37.3", "Planung"},
      {"pinnwand", pinnwand::create_pinnwand_page, "Pinnwand", "Planung"},
      {"pflegegradantrag", pflegegradantrag::create_pflegegradantrag_page, "Pflegegradantrag", "Planung"},
      {"mdk_vorbereitung", mdk_vorbereitung::create_mdk_vorbereitung_page, "MDK-Vorbereitung", "Planung"},
      {"tasks", tasks::create_tasks_page, "Aufgaben", "Planung", {"wiedervorlage", "erinnerung", "todo", "fällig"}},
      {"approvals", approval_inbox::create_approval_inbox_page, "Genehmigungen", "Abrechnung", {"antrag", "freigabe", "ki", "agent", "mcp", "prüfung"}},
      {"inventory", inventory::create_inventory_page, "Inventarliste", "Verwaltung", {"inventar", "geräte", "diebstahl", "seriennummer"}},
      {"archiving", archiving_admin::create_archiving_page, "Archivierung", "Verwaltung"},
      {"backup", backup_admin::create_backup_page, "Backup", "Verwaltung", {"datensicherung"}},
      {"data_export", data_export::create_data_export_page, "Daten-Export", "Verwaltung", {"datenexport"}},
      {"data_import", data_import::create_data_import_page, "Daten-Import", "Verwaltung", {"datenimport"}},
      {"settings", settings::create_settings_page, "Einstellungen", "Verwaltung"},
      {"sidebar_config", sidebar_config::create_sidebar_config_page, "Menüverwaltung", "Verwaltung"},
      {"sync_config", sync_config::create_sync_config_page, "Sync-Konfiguration", "Verwaltung", {"p2p-sync"}},
      {"site_config", site_config::create_site_config_page, "Website-Verbindung", "Verwaltung", {"pinnwand treffer", "match", "passkey"}},
      {"user_admin", user_admin::create_user_admin_page, "Benutzerverwaltung", "Verwaltung"},
      {"ti", ti_admin::create_ti_page, "TI-Anbindung", "Verwaltung", {"telematikinfrastruktur"}},
  };
  // clang-format on
  return pages;
}

Gtk::Stack& create_stack(const app_state::AppState& state) {
  auto& stack = kit::make<Gtk::Stack>();
  stack.set_expand();
  // Else the widest page would push all others out of the window.
  stack.set_hhomogeneous(false);
  stack.set_vhomogeneous(false);
  for (const Page& page : all()) {
    Gtk::Box& place = kit::column({});
    hide_while_behind(place);
    stack.add(place, page.key, page.label);  // which a screen reader says on entering it
    state.when_shown(page.key, sigc::track_object([&page, &place, state] { show(page, place, state); }, place));
  }
  state.set_stack(stack);
  // After the state has heard of it, for by then the page is made.
  stack.property_visible_child_name().signal_changed().connect([&stack] {
    if (Gtk::Widget* front = stack.get_visible_child()) keyboard::follow_into(*front);
  });
  return stack;
}

}  // namespace ui::pages
