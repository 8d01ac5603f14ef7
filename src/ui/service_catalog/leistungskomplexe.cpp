#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "business/invoicing.h"
#include "business/leistungskomplexe.h"
#include "db/config_db.h"
#include "ui/service_catalog/tabs.h"
#include "ui/utils/labels.h"

using business::leistungskomplexe::LkDefinition;

namespace ui::service_catalog {
namespace {

// Four decimals, and all others that somebody negotiated.
std::string shown_punktwert(double value) {
  const std::string four = fmt::format("{:.4f}", value);
  return base::numbers::parse<double>(four) == value ? four : base::numbers::shortest(value);
}

class LkTab : public Gtk::Box {
 public:
  explicit LkTab(const app_state::AppState& state) : Gtk::Box(Gtk::Orientation::VERTICAL, 8) {
    set_margin(8);
    append(make_punktwert_row());
    auto& hint = *Gtk::make_managed<Gtk::Label>(
        "Hinweis: Ein Leistungskomplex ist mit fester Punktzahl × Punktwert abrechenbar. Leistungsarten im Tab "
        "„Leistungsarten“ lassen sich hierüber einem LK zuordnen. Referenzwert (Ø Schleswig-Holstein 2026): 0,0975 "
        "€/Punkt.");
    hint.set_wrap();
    hint.set_xalign(0);
    hint.set_opacity(0.8);
    append(hint);
    auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
    scrolled.set_child(make_table());
    scrolled.set_vexpand();
    append(scrolled);
    state.when_shown("service_catalog", sigc::mem_fun(*this, &LkTab::show_prices));
  }

 private:
  Gtk::Box& make_punktwert_row() {
    auto& row = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    auto& caption =
        *Gtk::make_managed<Gtk::Label>("Punktwert (€/Punkt, § 89 Rahmenvereinbarung, je Landesvertrag verhandelt):");
    caption.set_mnemonic_widget(punktwert_);
    punktwert_.set_width_chars(8);
    punktwert_.set_text(shown_punktwert(business::invoicing::lk_pricing_from_config()));
    punktwert_.signal_activate().connect(sigc::mem_fun(*this, &LkTab::save));
    auto& save_button = *Gtk::make_managed<Gtk::Button>("Speichern");
    save_button.signal_clicked().connect(sigc::mem_fun(*this, &LkTab::save));
    status_.add_css_class("ispf-link");
    for (Gtk::Widget* widget : std::initializer_list<Gtk::Widget*>{&caption, &punktwert_, &save_button, &status_})
      row.append(*widget);
    return row;
  }

  static Gtk::Label& add_cell(Gtk::Box& row, const std::string& text, int characters, float align = 0) {
    auto& label = *Gtk::make_managed<Gtk::Label>(text);
    label.set_width_chars(characters);
    label.set_xalign(align);
    row.append(label);
    return label;
  }

  Gtk::Box& make_table() {
    auto& table = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL, 4);
    auto& header = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    add_cell(header, "LK", 5);
    add_cell(header, "Bezeichnung", -1).set_hexpand();
    add_cell(header, "Kategorie", 16);
    add_cell(header, "Punkte", 8, 1);
    add_cell(header, "€ (aktuell)", 10, 1);
    for (Gtk::Widget* title = header.get_first_child(); title; title = title->get_next_sibling())
      title->add_css_class("heading");
    table.append(header);
    for (const LkDefinition& lk : business::leistungskomplexe::LK_DEFINITIONS) {
      auto& row = make_row();
      add_cell(row, std::string(lk.code), 5);
      auto& name = add_cell(row, std::string(lk.name), -1);
      name.set_hexpand();
      name.set_wrap();
      name.set_tooltip_text(std::string(lk.description));
      add_cell(row, as_str(lk.category), 16);
      add_cell(row, fmt::to_string(lk.points), 8, 1);
      prices_.emplace_back(&lk, &add_cell(row, "", 10, 1));
      table.append(row);
    }
    return table;
  }

  void show_prices() {
    const double punktwert = business::invoicing::lk_pricing_from_config();
    for (const auto& [lk, label] : prices_)
      label->set_text(fmt::format("{:.2f} €", business::leistungskomplexe::price(*lk, punktwert)));
  }

  void save() {
    const std::string typed(base::text::trim(punktwert_.get_text().raw()));
    const auto value = business::leistungskomplexe::parse_punktwert(typed);
    if (!value) return status_.set_text("Ungültiger Wert (z. B. 0,0975).");
    const auto stored = db::config_db::ConfigDb::open().and_then(
        [&](auto config) { return config.set(business::invoicing::punktwert_key, typed); });
    if (!stored) return status_.set_text("Fehler beim Speichern.");
    status_.set_text(fmt::format("Gespeichert: {} €/Punkt", shown_punktwert(*value)));
    show_prices();
  }

  Gtk::Entry punktwert_;
  Gtk::Label status_;
  std::vector<std::pair<const LkDefinition*, Gtk::Label*>> prices_;
};

}  // namespace

Gtk::Widget* create_lk_tab(const app_state::AppState& state) { return Gtk::make_managed<LkTab>(state); }

}  // namespace ui::service_catalog
