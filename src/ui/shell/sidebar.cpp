#include "ui/shell/sidebar.h"

#include <map>

#include <fmt/format.h>

#include "base/text.h"
#include "db/config_db.h"
#include "db/with_store.h"
#include "ui/kit/hover.h"
#include "ui/kit/images.h"
#include "ui/kit/labels.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"
#include "ui/pages/news.h"
#include "ui/shared/patient_chooser.h"
#include "ui/shared/profile_chooser.h"
#include "ui/shell/page_search.h"
#include "ui/shell/pages.h"

using app_state::AppState;
using db::config_db::ConfigDb;

namespace ui::sidebar {
namespace {

constexpr char person[] = R"(<circle cx="12" cy="8" r="4" fill="currentColor"/>)"
                          R"(<path d="M4 20c0-4 4-7 8-7s8 3 8 7" fill="none" stroke="currentColor" stroke-width="2"/>)";
constexpr char heart[] =
    R"(<path d="M12 21s-8-5.5-8-10.5A4.5 4.5 0 0 1 12 6.5a4.5 4.5 0 0 1 8 4C20 15.5 12 21 12 21z" fill="currentColor"/>)";
constexpr char bars[] =
    R"(<g fill="currentColor"><rect x="4" y="16" width="4" height="6" rx="1"/>)"
    R"(<rect x="10" y="10" width="4" height="12" rx="1"/><rect x="16" y="6" width="4" height="16" rx="1"/></g>)";
constexpr char newspaper[] =
    R"(<rect x="3" y="5" width="18" height="14" rx="2" fill="currentColor"/>)"
    R"(<g fill="#fff"><rect x="6" y="8" width="7" height="2" rx="1"/><rect x="6" y="12" width="7" height="2" rx="1"/>)"
    R"(<rect x="15" y="8" width="3" height="6" rx="1"/></g>)";
constexpr char clipboard[] =
    R"(<g fill="currentColor"><rect x="5" y="3" width="14" height="19" rx="2"/>)"
    R"(<rect x="8" y="2" width="8" height="3" rx="1"/></g><path d="M8 11l3 3 5-5" fill="none" stroke="#fff" )"
    R"(stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>)";
constexpr char briefcase[] =
    R"(<g fill="currentColor"><rect x="3" y="5" width="18" height="16" rx="2"/>)"
    R"(<rect x="7" y="2" width="10" height="6" rx="1"/></g><g fill="#fff">)"
    R"(<rect x="9" y="12" width="2" height="3" rx="0.5"/><rect x="13" y="12" width="2" height="3" rx="0.5"/></g>)";
constexpr char card[] =
    R"(<rect x="2" y="6" width="20" height="13" rx="2" fill="currentColor"/><g fill="#fff">)"
    R"(<rect x="4" y="14" width="6" height="2" rx="1"/><rect x="12" y="14" width="8" height="2" rx="1"/></g>)";
constexpr char plaster[] =
    R"(<g fill="currentColor" transform='rotate(45 12 12)'><rect x="8" y="2" width="8" height="20" rx="2"/>)"
    R"(<rect x="5" y="7" width="14" height="10" rx="2"/></g>)";
constexpr char capsules[] = R"(<g fill="currentColor"><rect x="6" y="4" width="5" height="16" rx="3"/>)"
                            R"(<rect x="13" y="4" width="5" height="16" rx="3"/></g>)";
constexpr char coin[] = R"(<g fill="none" stroke="currentColor" stroke-width="2"><circle cx="12" cy="12" r="8"/>)"
                        R"(<path d="M7 12h8M9 9h5M9 15h5" stroke-linecap="round"/></g>)";
constexpr char pin[] =
    R"(<path d="M12 2a7 7 0 0 0-7 7c0 5.25 7 13 7 13s7-7.75 7-13a7 7 0 0 0-7-7z" fill="currentColor"/>)"
    R"(<circle cx="12" cy="9" r="3" fill="#fff"/>)";
constexpr char board[] =
    R"(<rect x="3" y="4" width="18" height="16" rx="2" fill="currentColor"/><g fill="#fff">)"
    R"(<rect x="7" y="9" width="10" height="2" rx="1"/><rect x="7" y="13" width="7" height="2" rx="1"/>)"
    R"(<circle cx="18" cy="17" r="3"/></g>)";
constexpr char form[] =
    R"(<rect x="4" y="4" width="16" height="16" rx="2" fill="currentColor"/><g fill="#fff">)"
    R"(<rect x="7" y="9" width="10" height="2" rx="1"/><rect x="7" y="13" width="7" height="2" rx="1"/></g>)";
constexpr char star[] =
    R"(<polygon points="12 2 15.09 8.26 22 9.27 17 14.14 18.18 21.02 12 17.77 5.82 21.02 7 14.14 2 9.27 8.91 8.26 12 2" )"
    R"(fill="currentColor"/>)";
constexpr char globe[] = R"(<g fill="none" stroke="currentColor" stroke-width="2"><circle cx="12" cy="12" r="9"/>)"
                         R"(<ellipse cx="12" cy="12" rx="4.5" ry="9"/><path d="M3 12h18"/></g>)";
constexpr char magnifier[] = R"(<g fill="none" stroke="currentColor" stroke-width="2"><circle cx="11" cy="11" r="7"/>)"
                             R"(<path d="M16 16l5 5" stroke-linecap="round"/></g>)";
constexpr char door[] = R"(<g fill="currentColor"><path d="M3 2h18v20H3zM6 5v14h12V5z" fill-rule="evenodd"/>)"
                        R"(<path d="M16 12l-4-4v2.5H8v3h4V16z"/></g>)";

struct Entry {
  const char* label;
  const char* menu_key;
  const char* group;
  const char* icon;
};

constexpr Entry places[] = {
    {"Analyse", "analytics", "sb-overview", bars},
    {"Neuigkeiten", "news", "sb-overview", newspaper},
    {"Patienten/Kunden", "patients", "sb-masterdata", heart},
    {"Pflegeplan", "patient_detail", "sb-masterdata", clipboard},
    {"Mitarbeiter", "staff", "sb-masterdata", briefcase},
    {"Kostenträger", "payer_admin", "sb-masterdata", card},
    {"Pflegedokumentation", "docs", "sb-docs", plaster},
    {"Pflegebericht", "reports", "sb-docs", plaster},
    {"SIS-Dokumentation", "sis", "sb-docs", plaster},
    {"Wunddokumentation", "wound", "sb-docs", plaster},
    {"Vitalzeichen", "vital_signs", "sb-docs", heart},
    {"Medikamente", "medication", "sb-docs", capsules},
    {"Abrechnung", "billing", "sb-billing", coin},
    {"DTA-Schnittstelle", "dta", "sb-billing", coin},
    {"Kassenanbindung", "kassenanbindung", "sb-billing", coin},
    {"Verordnungen", "prescriptions", "sb-billing", card},
    {"Leistungskatalog", "service_catalog", "sb-billing", card},
    {"Budget-Überwachung", "budget_monitor", "sb-billing", coin},
    {"Kalender", "calendar", "sb-planning", pin},
    {"Einsatzplanung", "deployment", "sb-planning", pin},
    {"Dienstplan", "dienstplan", "sb-planning", pin},
    {"Routenoptimierung", "route_optimization", "sb-planning", pin},
    {"Beratungsbesuch §37.3", "beratungsbesuch", "sb-planning", clipboard},
    {"Pinnwand", "pinnwand", "sb-planning", board},
    {"Pflegegradantrag", "pflegegradantrag", "sb-planning", form},
    {"MDK-Vorbereitung", "mdk_vorbereitung", "sb-planning", star},
    {"Aufgaben", "tasks", "sb-planning", clipboard},
    {"Genehmigungen", "approvals", "sb-billing", clipboard},
    {"Qualitätsmanagement", "quality_management", "sb-admin", card},
    {"Archivierung", "archiving", "sb-admin", plaster},
    {"Datensicherung", "backup", "sb-admin", card},
    {"Datenexport", "data_export", "sb-admin", card},
    {"Datenimport", "data_import", "sb-admin", card},
    {"Inventarliste", "inventory", "sb-admin", card},
    {"Einstellungen", "settings", "sb-admin", card},
    {"TI-Anbindung", "ti", "sb-ti", coin},
    {"P2P-Sync", "sync_config", "sb-ti", clipboard},
    {"Website", "site_config", "sb-ti", globe},
};
constexpr Entry management[] = {
    {"Menüverwaltung", "sidebar_config", "sb-admin", card},
    {"Benutzerverwaltung", "user_admin", "sb-admin", briefcase},
};

std::string color_of(std::string_view group) {
  if (group == "sb-overview") return "#1a73e8";
  if (group == "sb-masterdata") return "#2e7d32";
  if (group == "sb-docs") return "#7b1fa2";
  if (group == "sb-billing") return "#b8860b";
  if (group == "sb-planning") return "#0d7377";
  if (group == "sb-admin") return "#b0526a";
  if (group == "sb-ti") return "#5a6268";
  if (group == "sb-logout") return "#ff6b6b";
  return "#555555";
}

struct EntryButton {
  Gtk::Button* button;
  Gtk::Label* label;
};

EntryButton sb_btn_inner(const char* text, const char* icon, const char* group) {
  auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
  content.set_margin_start(4);
  content.set_margin_end(4);
  auto* label = Gtk::make_managed<Gtk::Label>(text);
  label->set_xalign(0);
  label->set_hexpand();
  label->set_ellipsize(Pango::EllipsizeMode::END);
  label->set_max_width_chars(18);
  constexpr char cyan[] = "<span foreground='#00f0ff'>{label}</span>";
  constexpr char red[] = "<span foreground='#ff003c'>{label}</span>";
  constexpr char blue[] = "<span foreground='#1a73e8' strikethrough='true'>{label}</span>";
  utils::setup_glitch_effect(*label, {{cyan, 60}, {red, 50}, {blue, 70}, {cyan, 55}, {red, 65}});
  content.append(*icons::icon(icons::svg(icon), 16, color_of(group)));
  content.append(*label);
  auto* button = Gtk::make_managed<Gtk::Button>();
  button->set_child(content);
  return {button, label};
}

Gtk::Widget* brand_row(const AppState& state) {
  auto* row = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
  row->set_margin_top(6);
  row->set_margin_bottom(8);
  row->set_margin_start(2);
  row->set_margin_end(2);
  row->set_halign(Gtk::Align::CENTER);
  row->append(*utils::load_logo_image(24));
  row->append(*utils::brand_label(11000));
  const auto click = Gtk::GestureClick::create();
  click->signal_released().connect([state](int, double, double) { state.navigate("dashboard"); });
  row->add_controller(click);
  return row;
}

Gtk::Button* profile_button(const AppState& state) {
  const auto [button, label] = sb_btn_inner("Ansichtsprofil", person, "sb-admin");
  state.register_ansicht_label(*label);
  profile_chooser::attach(*button, state);
  return button;
}

Gtk::Button* patient_button(const AppState& state) {
  const EntryButton entry = sb_btn_inner("GlobalPatient", heart, "sb-masterdata");
  entry.label->set_ellipsize(Pango::EllipsizeMode::MIDDLE);  // the end may tell two of one name apart
  state.show_global_patient(sigc::track_object(
      [entry](const app_state::ShownPatient& patient) {
        entry.label->set_text(patient.button);
        entry.button->set_tooltip_text(patient.tooltip);
      },
      *entry.button));
  patient_chooser::attach(*entry.button, state);
  return entry.button;
}

Gtk::Button* search_button(const AppState& state) {
  Gtk::Button* button = sb_btn_inner("Seite suchen …", magnifier, "sb-ti").button;
  button->set_tooltip_text("Seiten durchsuchen (Strg+F)");
  page_search::attach(*button, state);
  return button;
}

Gtk::Label* user_label(const AppState& state) {
  std::string name = "Nicht angemeldet";
  std::vector<std::string> roles;
  if (const auto user = state.get_current_user()) {
    name = user->display_name;
    for (const auto& role : user->roles) roles.push_back(role.name);
  }
  const auto lines = [name = markup::escaped(name),
                      role = roles.empty() ? "keine Rolle" : markup::escaped(base::text::join(roles, ", "))](
                         const char* name_look, const char* role_look) {
    return fmt::format("<span size='small' weight='bold' {}>{}</span>\n<span size='x-small' {}>{}</span>", name_look,
                       name, role_look, role);
  };
  const std::string cyan = lines("foreground='#00f0ff'", "foreground='#004455'");
  const std::string red = lines("foreground='#ff003c'", "foreground='#550011'");
  const std::string blue =
      lines("foreground='#1a73e8' strikethrough='true'", "foreground='#002255' strikethrough='true'");
  const std::string usual = lines("", "alpha='70%'");
  auto* label = Gtk::make_managed<Gtk::Label>();
  label->set_markup(usual);
  label->set_xalign(0);
  label->set_hexpand();
  label->set_wrap();
  label->set_wrap_mode(Pango::WrapMode::WORD_CHAR);
  utils::setup_glitch_effect_markup(*label, usual, {{cyan, 60}, {red, 50}, {blue, 70}, {cyan, 55}, {red, 65}});
  return label;
}

Gtk::Widget* user_row(Gtk::Button& logout, const AppState& state) {
  auto* row = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 4);
  row->set_margin_start(6);
  row->set_margin_end(6);
  row->set_margin_top(2);
  row->set_margin_bottom(2);
  row->append(*icons::icon(drawings::person, 18, "#c8ccd4"));
  row->append(*user_label(state));
  row->append(logout);
  return row;
}

using Entries = std::map<std::string, Gtk::Button*>;  // by menu key

// Shows an entry whose switch is on, unless the logged-in user may not open its page or the page has no use here.
void show(const Entries& entries, const AppState& state, const std::string& menu_key, bool switched_on) {
  entries.at(menu_key)->set_visible(switched_on && state.may_open(menu_key) &&
                                    (menu_key != "news" || news::running_in_flatpak()));
}

void mark(const Entries& entries, const std::string& in_front) {
  for (const auto& [menu_key, button] : entries) {
    if (menu_key == in_front)
      button->set_state_flags(Gtk::StateFlags::CHECKED, false);
    else
      button->unset_state_flags(Gtk::StateFlags::CHECKED);
  }
}

// GTK ends the program where the button of an open menu scrolls out of sight.
void close_menus(Gtk::Box& column) {
  for (Gtk::Widget* entry = column.get_first_child(); entry; entry = entry->get_next_sibling())
    if (auto* menu = dynamic_cast<Gtk::Popover*>(entry->get_last_child())) menu->popdown();
}

// Each entry leads to its page, is marked while that is in front, and follows its switch.
void connect(const Entries& entries, const AppState& state, Gtk::Box& column, Gtk::ScrolledWindow& sidebar) {
  for (const pages::Page& page : pages::all()) {
    const std::string menu_key = app_state::menu_key_of(page.key);
    state.when_shown(page.key, sigc::track_object(
                                   [entries, menu_key, &column] {
                                     mark(entries, menu_key);
                                     close_menus(column);
                                     // The page may have been reached from elsewhere, with its entry far down.
                                     if (entries.contains(menu_key)) utils::bring_into_sight(*entries.at(menu_key));
                                   },
                                   sidebar));
    if (entries.contains(menu_key))
      entries.at(menu_key)->signal_clicked().connect([state, &page] { state.navigate(page.key); });
  }
  const auto follow = [&](const ConfigDb& config) {
    for (const auto& [menu_key, button] : entries) show(entries, state, menu_key, config.is_sidebar_visible(menu_key));
    return base::Result<>();
  };
  // A configuration that cannot be opened hides no page.
  if (!db::with_store<ConfigDb>(follow))
    for (const auto& [menu_key, button] : entries) show(entries, state, menu_key, true);
  state.signal_menu_changed().connect(sigc::track_object(
      [entries, state](const std::string& menu_key, bool on) { show(entries, state, menu_key, on); }, sidebar));
}

}  // namespace

Gtk::Widget& create_sidebar(const AppState& state, sigc::slot<void()> log_out) {
  Entries entries = {{"global_patient", patient_button(state)}};
  for (const Entry& entry : places) entries[entry.menu_key] = sb_btn_inner(entry.label, entry.icon, entry.group).button;
  for (const Entry& entry : management)
    entries[entry.menu_key] = sb_btn_inner(entry.label, entry.icon, entry.group).button;
  const EntryButton logout = sb_btn_inner("Abmelden", door, "sb-logout");
  logout.label->set_ellipsize(Pango::EllipsizeMode::NONE);  // a long name beside it wraps instead
  logout.button->set_tooltip_text("Abmelden");
  logout.button->set_hexpand(false);
  logout.button->signal_clicked().connect(std::move(log_out));

  auto& column = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 2);
  column.set_margin_start(4);
  column.set_margin_end(4);
  column.set_size_request(242, -1);
  const auto separate = [&] { column.append(*Gtk::make_managed<Gtk::Separator>()); };
  column.append(*brand_row(state));
  separate();
  column.append(*profile_button(state));
  column.append(*entries["global_patient"]);
  for (const Entry& entry : places) column.append(*entries[entry.menu_key]);
  separate();
  for (const Entry& entry : management) column.append(*entries[entry.menu_key]);
  if (state.may_open("sidebar_config")) separate();
  column.append(*search_button(state));
  separate();
  column.append(*user_row(*logout.button, state));

  auto* scrolled = Gtk::make_managed<Gtk::ScrolledWindow>();
  scrolled->add_css_class("sidebar");
  scrolled->set_focusable(false);  // its buttons are, and it follows them
  scrolled->set_min_content_width(242);
  scrolled->set_hexpand(false);  // although the labels in it fill their buttons
  scrolled->set_policy(Gtk::PolicyType::NEVER, Gtk::PolicyType::AUTOMATIC);
  scrolled->set_child(column);
  connect(entries, state, column, *scrolled);
  return *scrolled;
}

}  // namespace ui::sidebar
