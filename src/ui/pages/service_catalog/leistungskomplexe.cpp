#include <array>
#include <utility>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "business/invoicing.h"
#include "business/leistungskomplexe.h"
#include "db/config_db.h"
#include "ui/pages/service_catalog/tabs.h"
#include "ui/kit/labels.h"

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
    punktwert_.set_max_width_chars(8);  // else it makes way for each longer status, and the button moves
    punktwert_.signal_activate().connect(sigc::mem_fun(*this, &LkTab::save));
    auto& save_button = *Gtk::make_managed<Gtk::Button>("Speichern");
    save_button.signal_clicked().connect(sigc::mem_fun(*this, &LkTab::save));
    status_.add_css_class("ispf-link");
    status_.set_wrap();
    status_.set_hexpand();
    status_.set_xalign(0);
    for (Gtk::Widget* widget : std::initializer_list<Gtk::Widget*>{&caption, &punktwert_, &save_button, &status_})
      row.append(*widget);
    return row;
  }

  static Gtk::Label& add_cell(Gtk::Grid& table, int column, int row, const std::string& text) {
    static constexpr std::array characters = {5, -1, 16, 8, 10};
    auto& label = *Gtk::make_managed<Gtk::Label>(text);
    label.set_width_chars(characters[static_cast<std::size_t>(column)]);
    label.set_xalign(column < 3 ? 0 : 1);
    table.attach(label, column, row);
    return label;
  }

  Gtk::Grid& make_table() {
    auto& table = *Gtk::make_managed<Gtk::Grid>();
    table.set_column_spacing(8);
    table.set_row_spacing(8);
    table.set_margin_end(16);  // room for the scroll bar
    int column = 0, row = 0;
    for (const char* title : {"LK", "Bezeichnung", "Kategorie", "Punkte", "€ (aktuell)"})
      add_cell(table, column++, row, title).add_css_class("heading");
    for (const LkDefinition& lk : business::leistungskomplexe::LK_DEFINITIONS) {
      ++row;
      add_cell(table, 0, row, std::string(lk.code));
      auto& name = add_cell(table, 1, row, std::string(lk.name));
      name.set_hexpand();
      name.set_wrap();
      name.set_tooltip_text(std::string(lk.description));
      add_cell(table, 2, row, as_str(lk.category));
      add_cell(table, 3, row, fmt::to_string(lk.points));
      prices_.emplace_back(&lk, &add_cell(table, 4, row, ""));
    }
    return table;
  }

  void show_prices() {
    const double punktwert = business::invoicing::lk_pricing_from_config();
    // Another program may have changed it. Otherwise the entry keeps what is being typed.
    if (punktwert != std::exchange(known_punktwert_, punktwert)) punktwert_.set_text(shown_punktwert(punktwert));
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
    known_punktwert_ = *value;
    status_.set_text(fmt::format("Gespeichert: {} €/Punkt", shown_punktwert(*value)));
    show_prices();
  }

  Gtk::Entry punktwert_;
  double known_punktwert_ = 0;
  Gtk::Label status_;
  std::vector<std::pair<const LkDefinition*, Gtk::Label*>> prices_;
};

}  // namespace

Gtk::Widget* create_lk_tab(const app_state::AppState& state) { return Gtk::make_managed<LkTab>(state); }

}  // namespace ui::service_catalog
