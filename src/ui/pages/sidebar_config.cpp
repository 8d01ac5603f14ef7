#include "ui/pages/sidebar_config.h"

#include <algorithm>
#include <map>

#include <fmt/format.h>

#include "db/config_db.h"
#include "ui/shared/profile_chooser.h"
#include "ui/kit/labels.h"
#include "ui/shared/view_profiles.h"

using app_state::AppState;
using db::config_db::ConfigDb;
using db::config_db::SidebarEntries;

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

Gtk::Separator* separator(int above, int below) {
  auto* line = Gtk::make_managed<Gtk::Separator>();
  line->set_margin_top(above);
  line->set_margin_bottom(below);
  return line;
}

class SidebarConfigPage : public Gtk::Box {
 public:
  SidebarConfigPage(const AppState& state, const sidebar::SidebarButtons& buttons)
      : Gtk::Box(Gtk::Orientation::VERTICAL, 8), state_(state), buttons_(buttons) {
    set_margin(16);
    // As wide as the eye can follow from an entry to its switch.
    set_halign(Gtk::Align::CENTER);
    set_size_request(560, -1);
    append(*utils::page_title("Menüverwaltung"));
    auto& purpose =
        *Gtk::make_managed<Gtk::Label>("Blenden Sie nicht benötigte Seiten im seitlichen Menü ein oder aus.");
    purpose.set_halign(Gtk::Align::CENTER);
    purpose.set_wrap();
    purpose.set_max_width_chars(80);
    append(purpose);
    add_theme_switch();
    add_profile_button();
    append(*separator(8, 8));
    add_entries();
    refill();
    state_.when_shown("sidebar_config", sigc::mem_fun(*this, &SidebarConfigPage::refill));
  }

 private:
  void add_theme_switch() {
    auto& caption = *Gtk::make_managed<Gtk::Label>("Wandelin-Design (dunkles Theme)");
    caption.set_mnemonic_widget(dark_);
    caption.set_valign(Gtk::Align::CENTER);
    dark_.set_valign(Gtk::Align::CENTER);
    dark_.property_active().signal_changed().connect(sigc::mem_fun(*this, &SidebarConfigPage::change_theme));
    auto& row = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    row.set_halign(Gtk::Align::START);
    row.set_margin_top(4);
    row.set_margin_bottom(4);
    row.set_margin_start(4);
    row.append(caption);
    row.append(dark_);
    append(row);
  }

  void add_profile_button() {
    auto& button = *Gtk::make_managed<Gtk::Button>();
    auto& name = *Gtk::make_managed<Gtk::Label>("Ansichtsprofil");
    button.set_child(name);
    button.set_halign(Gtk::Align::START);
    state_.register_ansicht_label(name);
    profile_chooser::attach(button, buttons_, state_);
    append(button);
  }

  void add_entries() {
    auto& list = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 4);
    list.set_margin_end(16);  // room for the scroll bar
    std::string group;
    for (const std::string& key : SidebarEntries::all()) {
      if (const std::string category = SidebarEntries::category(key); category != group) {
        group = category;
        list.append(*heading(group));
      }
      if (state_.may_open(key)) list.append(*entry(key));
    }
    list.append(*separator(12, 4));
    auto& note = *Gtk::make_managed<Gtk::Label>();
    note.set_markup("<small>Die Menüverwaltung selbst ist immer sichtbar und kann nicht ausgeblendet werden.</small>");
    note.add_css_class("dim-label");
    note.set_halign(Gtk::Align::START);
    note.set_xalign(0);
    note.set_wrap();
    list.append(note);

    auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
    scrolled.set_policy(Gtk::PolicyType::NEVER, Gtk::PolicyType::AUTOMATIC);
    scrolled.set_vexpand();
    scrolled.set_child(list);
    append(scrolled);
  }

  static Gtk::Widget* heading(const std::string& group) {
    auto* label = Gtk::make_managed<Gtk::Label>();
    label->set_markup(fmt::format("<span size='small' weight='bold'>  ▲ {}</span>", utils::escape_markup(group)));
    label->add_css_class(group_styles.at(group));
    label->set_halign(Gtk::Align::START);
    label->set_margin_top(8);
    label->set_margin_bottom(2);
    return label;
  }

  Gtk::Widget* entry(const std::string& key) {
    auto& shown = *Gtk::make_managed<Gtk::Switch>();
    shown.set_valign(Gtk::Align::CENTER);
    shown.property_active().signal_changed().connect(
        sigc::bind(sigc::mem_fun(*this, &SidebarConfigPage::change_entry), key));
    switches_[key] = &shown;
    auto& label = *Gtk::make_managed<Gtk::Label>(labels.at(key));
    label.set_mnemonic_widget(shown);
    label.set_xalign(0);
    label.set_hexpand();
    auto* row = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    row->set_margin_start(12);
    row->set_margin_top(2);
    row->set_margin_bottom(2);
    row->append(label);
    row->append(shown);
    return row;
  }

  // Shows what is stored; nothing of it counts as a change that a person made.
  void refill() {
    filling_ = true;
    dark_.set_active(state_.with_theme([](const auto& theme) { return theme.current(); }));
    const auto config = ConfigDb::open();
    for (const auto& [key, shown] : switches_) shown->set_active(!config || config->is_sidebar_visible(key));
    filling_ = false;
  }

  void change_theme() {
    if (!filling_) state_.with_theme([&](auto& theme) { theme.set_theme(dark_.get_active(), data_dir::db_path()); });
  }

  void change_entry(const std::string& key) {
    if (filling_) return;
    const bool visible = switches_.at(key)->get_active();
    if (auto config = ConfigDb::open()) static_cast<void>(config->set_sidebar_visible(key, visible));
    buttons_.show(key, visible, state_);
  }

  const AppState state_;
  const sidebar::SidebarButtons buttons_;
  Gtk::Switch dark_;
  std::map<std::string, Gtk::Switch*> switches_;  // by menu key
  bool filling_ = false;
};

}  // namespace

void apply_sidebar_profile(const std::vector<std::string>& keys, const sidebar::SidebarButtons& buttons,
                           const AppState& state) {
  // Whether or not it can be remembered, it applies now.
  static_cast<void>(ConfigDb::open().and_then([&](auto&& config) { return config.show_only(keys); }));
  for (const std::string& key : SidebarEntries::all())
    buttons.show(key, std::find(keys.begin(), keys.end(), key) != keys.end(), state);
  for (const view_profiles::ViewProfile& profile : view_profiles::all())
    if (profile.keys == keys) state.set_ansicht_label(profile.active_text);
  state.refresh_current_page();  // it may be the one with the switches
}

Gtk::Widget* create_sidebar_config_page(const AppState& state, const sidebar::SidebarButtons& buttons) {
  return Gtk::make_managed<SidebarConfigPage>(state, buttons);
}

}  // namespace ui::sidebar_config
