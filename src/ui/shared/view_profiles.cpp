#include "ui/shared/view_profiles.h"

#include <algorithm>

#include "models/menu.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"

namespace ui::view_profiles {
namespace {

constexpr char family[] =
    R"(<g fill="currentColor"><circle cx="7" cy="8" r="2.6"/><path d="M2 19c0-4 2-6.5 5-6.5s5 2.5 5 6.5z"/>)"
    R"(<circle cx="17" cy="8" r="2.6"/><path d="M12 19c0-4 2-6.5 5-6.5s5 2.5 5 6.5z"/></g>)"
    R"(<g fill="currentColor" stroke="#fff" stroke-width="0.8"><path d="M8 22c0-3.6 1.7-5.4 4-5.4s4 1.8 4 5.4z"/>)"
    R"(<circle cx="12" cy="13" r="2"/></g>)";

constexpr char cap[] = R"(<rect x="10" y="3.5" width="4" height="4" fill="#fff"/>)"
                       R"(<path d="M12 4.3v2.4M10.8 5.5h2.4" stroke="currentColor" stroke-width="1.2"/>)";

constexpr char sheet[] =
    R"(<rect x="4" y="3" width="16" height="18" rx="2" fill="currentColor"/><g fill="#fff">)"
    R"(<rect x="7" y="6" width="10" height="2" rx="1"/><rect x="7" y="10" width="10" height="2" rx="1"/>)"
    R"(<rect x="7" y="14" width="6" height="2" rx="1"/></g>)";

constexpr char wallet[] =
    R"(<rect x="2" y="6" width="20" height="13" rx="2" fill="currentColor"/>)"
    R"(<path d="M16 11h5v4h-5a2 2 0 0 1 0-4z" fill="#fff"/><circle cx="18" cy="13" r="1" fill="currentColor"/>)";

constexpr char wrench[] =
    R"(<path d="M21 6.5a5 5 0 0 1-6.6 4.7L8 17.6a2.2 2.2 0 1 1-3.1-3.1L11.8 7.6A5 5 0 0 1 17.5 1l-3 3 .9 2.6 2.6.9z" fill="currentColor"/>)";

std::vector<std::string> all_but_approvals() {
  std::vector<std::string> keys = models::menu::SidebarEntries::all();
  keys.erase(std::remove(keys.begin(), keys.end(), "approvals"), keys.end());
  return keys;
}

}  // namespace

const std::vector<ViewProfile>& all() {
  static const std::vector<ViewProfile> profiles = {
      {"patient",
       "Patient",
       drawings::person,
       "#1a73e8",
       "Profil: Patient",
       {"news", "beratungsbesuch", "pinnwand", "pflegegradantrag", "mdk_vorbereitung", "calendar"}},
      {"family",
       "Angehörige",
       icons::svg(family),
       "#4caf50",
       "Profil: Angehörige",
       {"news", "beratungsbesuch", "pinnwand", "pflegegradantrag", "mdk_vorbereitung", "calendar", "sis", "wound",
        "vital_signs"}},
      {"nurse",
       "Pflegekraft",
       icons::svg(std::string(drawings::person_shapes) + cap),
       "#ff6b6b",
       "Profil: Pflegekraft",
       {"global_patient", "patients", "patient_detail", "docs", "reports", "sis", "wound", "vital_signs", "medication",
        "prescriptions", "service_catalog", "calendar", "deployment", "route_optimization", "beratungsbesuch",
        "pinnwand", "pflegegradantrag", "mdk_vorbereitung", "tasks"}},
      {"formulare",
       "Formulare",
       icons::svg(sheet),
       "#ffd54f",
       "Profil: Formulare",
       {"news", "beratungsbesuch", "pflegegradantrag"}},
      {"billing",
       "Buchhaltung",
       icons::svg(wallet),
       "#b8860b",
       "Profil: Buchhaltung",
       {"news", "patients", "payer_admin", "billing", "dta", "kassenanbindung", "prescriptions", "service_catalog",
        "budget_monitor"}},
      {"admin",
       "Administrator",
       icons::svg(wrench),
       "#90a4ae",
       "Profil: Administrator",
       {"analytics",       "news",
        "global_patient",  "staff",
        "payer_admin",     "reports",
        "billing",         "dta",
        "kassenanbindung", "service_catalog",
        "budget_monitor",  "dienstplan",
        "tasks",           "quality_management",
        "archiving",       "backup",
        "data_export",     "data_import",
        "settings",        "ti",
        "sync_config",     "site_config",
        "user_admin"}},
      {"all", "Alles Anzeigen", drawings::globe, "#00f0ff", "Ansichtsprofil", all_but_approvals()}};
  return profiles;
}

}  // namespace ui::view_profiles
