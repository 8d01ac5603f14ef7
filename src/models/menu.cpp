#include "models/menu.h"

namespace models::menu {

const std::vector<Group>& SidebarEntries::groups() {
  static const std::vector<Group> groups = {
      {"Übersicht", {"analytics", "news"}},
      {"Stammdaten", {"patients", "patient_detail", "global_patient", "staff", "payer_admin"}},
      {"Dokumentation", {"docs", "reports", "sis", "wound", "vital_signs", "medication"}},
      {"Abrechnung",
       {"billing", "dta", "kassenanbindung", "prescriptions", "service_catalog", "budget_monitor", "approvals"}},
      {"Planung",
       {"calendar", "deployment", "dienstplan", "route_optimization", "beratungsbesuch", "pinnwand", "pflegegradantrag",
        "mdk_vorbereitung", "tasks"}},
      {"Qualität & Verwaltung",
       {"quality_management", "archiving", "backup", "data_export", "data_import", "inventory"}},
      {"System", {"settings", "ti", "sync_config", "site_config", "user_admin"}}};
  return groups;
}

const std::vector<std::string>& SidebarEntries::all() {
  static const std::vector<std::string> keys = [] {
    std::vector<std::string> in_order;
    for (const Group& group : groups()) in_order.insert(in_order.end(), group.keys.begin(), group.keys.end());
    return in_order;
  }();
  return keys;
}

}  // namespace models::menu
