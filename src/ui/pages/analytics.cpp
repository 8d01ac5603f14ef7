#include "ui/pages/analytics.h"

#include "db/key_figures.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using db::key_figures::KeyFigures;

namespace ui::analytics {
namespace {

template <class Value>
Item kpi_card(const char* title, Value value) {
  Label& figure = text(std::is_floating_point_v<Value> ? fmt::format("{:.2f} €", static_cast<double>(value))
                                                       : fmt::to_string(value));
  figure.set_xalign(1);
  return wide(styled(column({styled(text(title), "hud-kpi-title"), styled(wide(figure), "hud-kpi-value")}, Gap::tight),
                     "hud-kpi-card"));
}

Item cards(const KeyFigures& all) {
  Gtk::Grid& made =
      grid({{kpi_card("Patienten", all.patients), kpi_card("Mitarbeiter gesamt", all.staff),
             kpi_card("Aktive Mitarbeiter", all.active_staff), kpi_card("Einsätze gesamt", all.deployments)},
            {kpi_card("Heutige Einsätze", all.deployments_today), kpi_card("Offene Rechnungen", all.open_invoices),
             kpi_card("Offener Betrag", all.open_amount), kpi_card("Eingenommen (gesamt)", all.paid_amount)},
            {kpi_card("Budget-Posten", all.budgets), kpi_card("Offene Alarme", all.open_alerts),
             kpi_card("Medikamente", all.medications), kpi_card("Wunddokumente", all.wound_records)}});
  made.set_column_homogeneous();
  return made;
}

Item status_badge(const char* label, std::int64_t count, const char* color) {
  return styled(text(colored(color, fmt::format("{}: {}", label, count))).one_line(), "hud-status");
}

Item pipeline(std::map<std::string, std::int64_t> invoices) {
  constexpr const char* statuses[][3] = {{"Geplant", "geplant", "#3584e4"},
                                         {"Erstellt", "erstellt", "#e66100"},
                                         {"Gesendet", "gesendet", "#933b9b"},
                                         {"Bezahlt", "bezahlt", "#2e7d32"},
                                         {"Storniert", "storniert", "#888888"}};
  Items badges;
  std::int64_t total = 0;
  for (const auto& [label, status, color] : statuses) {
    badges.push_back(status_badge(label, invoices[status], color));
    total += invoices[status];
  }
  const std::int64_t paid = invoices["bezahlt"];
  auto& bar = make<Gtk::ProgressBar>();
  bar.set_valign(Gtk::Align::CENTER);
  bar.set_fraction(total == 0 ? 0 : static_cast<double>(paid) / static_cast<double>(total));
  return column(
      {row(badges, Gap::wide), row({status_badge("RECHNUNGSGESAMT", total, "#3584e4"),
                                    status_badge("BEZAHLT", paid, "#2e7d32"), wide(styled(bar, "payment-progress"))},
                                   Gap::wide)});
}

Item activities(const KeyFigures& figures) {
  Items lines;
  for (const auto& [action, entity_type, entity_id, created_at] : figures.recent)
    lines.push_back(text(rich("[{}] <b>{}</b> — {} (#{})", created_at, action, entity_type, entity_id)));
  if (lines.empty()) return hint("Keine letzten Aktivitäten.");
  return column(lines, Gap::tight);
}

class AnalyticsPage : public Page {
 public:
  AnalyticsPage() : Page("Analyse", "Analyse & Kennzahlen — Aktuelle Geschäftskennzahlen auf einen Blick.") {
    add({status_, scrolled(content_)});
  }

  void refill() override {
    background::run(
        *this, [] { return db::key_figures::read(); }, on(&AnalyticsPage::show_figures));
  }

 private:
  void show_figures(const Result<KeyFigures>& figures) {
    if (!status_.report(figures)) return replace_in(content_, {});
    replace_in(content_, {cards(*figures), framed("Rechnungs-Pipeline", {pipeline(figures->invoices_by_status)}),
                          framed("Letzte Aktivitäten", {activities(*figures)})});
  }

  StatusLine status_;
  Gtk::Box& content_ = column({}, Gap::wide);
};

}  // namespace

Page* create_analytics_page(const app_state::AppState&) { return &make<AnalyticsPage>(); }

}  // namespace ui::analytics
