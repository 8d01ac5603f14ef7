#include "business/billing/leistungskomplexe.h"

#include "base/numbers.h"
#include "business/billing/pricing.h"
#include "db/config_db.h"
#include "ui/kit/kit.h"
#include "ui/pages/service_catalog/tabs.h"

using namespace ui::kit;
using business::leistungskomplexe::LK_DEFINITIONS;
using business::leistungskomplexe::LkDefinition;

namespace ui::service_catalog {
namespace {

// Four decimals, and all others that somebody negotiated.
std::string shown_punktwert(double value) {
  const std::string four = fmt::format("{:.4f}", value);
  return base::numbers::parse<double>(four) == value ? four : base::numbers::shortest(value);
}

struct NameCell : Label {
  NameCell() { styled(one_line(70), "ispf-data-row"); }
  void show_record(const LkDefinition& lk) {
    set(lk.name);
    set_tooltip_text(std::string(lk.description));
  }
};

class LkTab : public View {
 public:
  LkTab() {
    table_.add_text("LK", &LkDefinition::code);
    table_.add_column<NameCell>("Bezeichnung");
    table_.add_text("Kategorie", [](const LkDefinition& lk) { return as_str(lk.category); });
    table_.add_number("Punkte", [](const LkDefinition& lk) { return fmt::to_string(lk.points); });
    table_.add_number("€ (aktuell)", [this](const LkDefinition& lk) {
      return fmt::format("{:.2f} €", business::leistungskomplexe::price(lk, known_punktwert_));
    });
    add({row({captioned("Punktwert (€/Punkt, § 89 Rahmenvereinbarung, je Landesvertrag verhandelt):",
                        punktwert_.on_enter(on(&LkTab::save))),
              button("Speichern", on(&LkTab::save))}),
         status_,
         hint("Hinweis: Ein Leistungskomplex ist mit fester Punktzahl × Punktwert abrechenbar. Leistungsarten im Tab "
              "„Leistungsarten“ lassen sich hierüber einem LK zuordnen. Referenzwert (Ø Schleswig-Holstein 2026): "
              "0,0975 €/Punkt."),
         table_});
  }

  void refill() override {
    const auto stored = business::pricing::lk_pricing_from_config();
    if (!stored) return table_.fill(tl::unexpected(stored.error()), {});
    const double punktwert = *stored;
    // Another program may have changed it. Otherwise the entry keeps what is being typed.
    if (punktwert != std::exchange(known_punktwert_, punktwert)) punktwert_.set(shown_punktwert(punktwert));
    table_.fill(std::vector(std::begin(LK_DEFINITIONS), std::end(LK_DEFINITIONS)), {});
  }

 private:
  void save() {
    const auto value = business::leistungskomplexe::parse_punktwert(punktwert_.trimmed());
    if (!value) return status_.failed("Ungültiger Wert (z. B. 0,0975). Ein Punkt kostet weniger als 1 €.");
    // What another program has stored is seen before it is replaced.
    const double now = business::pricing::lk_pricing_from_config().value_or(known_punktwert_);
    if (now != std::exchange(known_punktwert_, now))
      return status_.warn(fmt::format("Inzwischen wurden anderswo {} €/Punkt gespeichert. „Speichern“ ersetzt sie.",
                                      shown_punktwert(now)));
    if (!status_.report(
            with_store(&db::config_db::ConfigDb::set, business::pricing::punktwert_key, punktwert_.trimmed()),
            fmt::format("Gespeichert: {} €/Punkt. Er {}", shown_punktwert(*value), holds_from_now_on),
            "Fehler beim Speichern. "))
      return;
    known_punktwert_ = *value;
    refill();
  }

  DigitsField punktwert_{"", 8};
  double known_punktwert_ = 0;
  StatusLine status_;
  RecordList<LkDefinition> table_;
};

}  // namespace

View& create_lk_tab() { return make<LkTab>(); }

}  // namespace ui::service_catalog
