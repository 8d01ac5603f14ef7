#include "ui/pages/budget_monitor/page.h"

#include <algorithm>

#include "business/billing/budget.h"
#include "models/billing_category.h"
#include "ui/kit/latest.h"
#include "ui/kit/new_day.h"
#include "ui/pages/budget_monitor/dialogs.h"

namespace ui::budget_monitor {
namespace {

using namespace kit;
using business::budget::BudgetEngine;
using namespace models::budget;

// Without an id that tells the rows apart, the list could not keep their order.
struct Row : Budget {
  explicit Row(const Budget& budget)
      : Budget(budget), id(budget.patient_id, budget.billing_category, budget.period_start) {}
  std::tuple<std::int64_t, std::string, base::dates::Date> id;
};

struct Look {
  const char *tag, *tag_color, *count_color, *bar;
};

const Look& look_of(BudgetStatus status) {
  static constexpr Look looks[] = {{"[OK]", "#66bb6a", "#2e7d32", "progress-healthy"},
                                   {"[WRN]", "#FFB000", "#f57c00", "progress-warning"},
                                   {"[CRT]", "#FF4444", "#e01b24", "progress-critical"},
                                   {"[EXP]", "#888888", "#b71c1c", "progress-exhausted"}};
  return looks[static_cast<int>(status)];
}

Text overview_of(const std::vector<Row>& budgets) {
  Text counts;
  for (const auto& status : base::enums::all<BudgetStatus>) {
    const auto count = std::ranges::count(budgets, status.value, &Budget::status);
    counts += colored(look_of(status.value).count_color, fmt::format("{} {}", count, status.label)) + "  ";
  }
  double limits = 0, used = 0;
  for (const Budget& budget : budgets) {
    limits += budget.limit_amount;
    used += budget.used_amount;
  }
  const auto amount = [](double euros) { return rich("<span allow_breaks='false'><b>{:.2f} €</b></span>", euros); };
  return rich("<b>Übersicht:</b> {} Budgets  |  {}|  Budgetiert: {}  |  Verbraucht: {}", budgets.size(), counts,
              amount(limits), amount(used));
}

struct UsageBar : Gtk::ProgressBar {
  UsageBar() {
    set_valign(Gtk::Align::CENTER);
    set_hexpand();
  }

  void show_record(const Budget& budget) {
    set_fraction(std::clamp(budget.used_share(), 0.0, 1.0));
    set_css_classes({"horizontal", "usage-bar", look_of(budget.status).bar});
  }
};

// The chosen year's budgets of one category, or of all.
class BudgetTab : public View {
 public:
  BudgetTab(const Choice<int>& year, std::optional<std::string> category)
      : year_(year), category_(std::move(category)) {
    budgets_.add_text("STATUS", [](const Budget& budget) {
      return colored(look_of(budget.status).tag_color, look_of(budget.status).tag);
    });
    budgets_.add_text("PATIENT", &Budget::patient_name, 26, Pango::EllipsizeMode::MIDDLE);
    budgets_.add_text("KATEGORIE", &Budget::billing_category, 14);
    budgets_.add_text("NUTZUNG", &Budget::formatted_usage);
    budgets_.add_number("ANTEIL", &Budget::formatted_percent);
    budgets_.add_column<UsageBar>("");
    budgets_.add_buttons("", {{"Verlauf", std::bind_front(show_history_dialog, this)},
                              {"Limit", on(&BudgetTab::set_limit)},
                              {"Prognose", std::bind_front(show_projection_dialog, this)}});
    // Above the list, the last one would move the rows under somebody's pointer.
    add({framed({}, {overview_}), budgets_, status_});
  }

  // A large practice has ten thousand of them.
  void refill() override {
    reading_.run(
        *this,
        [year = *year_.chosen(), category = category_] { return BudgetEngine::get_budgets_of_year(year, category); },
        on(&BudgetTab::show_budgets));
  }

 private:
  void show_budgets(const Result<std::vector<Budget>>& budgets) {
    budgets_.fill(budgets.map([](const auto& read) { return std::vector<Row>(read.begin(), read.end()); }),
                  "Keine Budgets vorhanden. Buchen Sie zunächst Verordnungen oder generieren Sie Rechnungen.", {});
    overview_.set(overview_of(budgets_.records()));
  }

  void set_limit(const Budget& budget) { show_limit_dialog(this, budget, on(&BudgetTab::show_stored)); }

  // A limit for another year than the one in sight changes nothing here.
  void show_stored(const std::string& told) {
    status_.done(told);
    budgets_.keep_order();
    refill();
  }

  const Choice<int>& year_;
  const std::optional<std::string> category_;
  background::Latest reading_;
  Label overview_;
  RecordList<Row> budgets_;
  StatusLine status_;
};

class BudgetMonitorPage : public Page {
 public:
  BudgetMonitorPage()
      : Page("Budget-Überwachung", "Verfolgen und verwalten Sie Budgets für SGB V, SGB XI und Privatversicherte.") {
    year_.on_change(on(&BudgetMonitorPage::refill));
    tabs_.with({{"Alle", make<BudgetTab>(year_, std::nullopt)},
                {"SGB V", make<BudgetTab>(year_, "SGB V")},
                {"SGB XI", make<BudgetTab>(year_, "SGB XI")},
                {"§45b Entlastung", make<BudgetTab>(year_, "SGB XI §45b")},
                {"§39/§42", make<BudgetTab>(year_, models::billing_category::respite_and_short_term)},
                {"Privat", make<BudgetTab>(year_, "Privat")}});
    alerts_.fit_rows(120);
    add({row({captioned("Jahr:", year_),
              with_tooltip(recompute_, "Berechnet das laufende Jahr aus den bezahlten Rechnungen"), generate_,
              button("Aktualisieren", on(&BudgetMonitorPage::refill))}),
         tabs_, framed("Alarme / Benachrichtigungen", {alerts_})});
  }

  void refill() override {
    current_.follow();
    tabs_.refill();
    refill_alerts();
  }

 private:
  void refill_alerts() {
    reading_.run(
        *this, [] { return BudgetEngine::get_unacknowledged_alerts(); }, on(&BudgetMonitorPage::show_alerts));
  }

  void show_alerts(Result<std::vector<BudgetAlert>> alerts) {
    alerts_.fill(std::move(alerts), tag("#2e7d32", "Alle Benachrichtigungen bestätigt."), {});
  }

  Item alert_row(const BudgetAlert& alert) {
    using enum BudgetStatus;
    const BudgetStatus status = status_at(alert.usage_percent / 100);
    const char* color = status == Exhausted ? "#e01b24" : status == Critical ? "#f57c00" : "#f5b301";
    return row({text(colored(color, rich("<span size='large'>●</span>"))), wide(text(alert.message)),
                button("Bestätigen", on(&BudgetMonitorPage::acknowledge, alert.id))});
  }

  void acknowledge(std::int64_t id) {
    if (const auto done = BudgetEngine::acknowledge_alert(id); !done) show_message(this, done.error().text);
    refill_alerts();
  }

  void recompute() {
    const auto work = [] {
      const auto written = take(BudgetEngine::recompute_from_invoices(base::dates::this_year()));
      return Result<std::string>(
          fmt::format("Budget neu berechnet.\n{} Budgets aus Rechnungen aktualisiert.", written));
    };
    background::run(*this, {{recompute_, generate_}}, work, on(&BudgetMonitorPage::show_outcome));
  }

  void generate_alerts() {
    const auto work = [] {
      const auto made = take(BudgetEngine::generate_alerts()).size();
      return Result<std::string>(fmt::format("{} neue Benachrichtigungen generiert.", made));
    };
    background::run(*this, {{recompute_, generate_}}, work, on(&BudgetMonitorPage::show_outcome));
  }

  void show_outcome(const Result<std::string>& outcome) {
    refill();
    show_message(this, outcome ? *outcome : outcome.error().text);
  }

  Choice<int> year_;
  CurrentMonth current_{[this](auto) { offer_years(year_, 3); },
                        [this] { return fmt::to_string(year_.chosen().value_or(0)); }};
  Button recompute_{"Neu berechnen", on(&BudgetMonitorPage::recompute)};
  Button generate_{"Alarme generieren", on(&BudgetMonitorPage::generate_alerts)};
  Tabs tabs_;
  background::Latest reading_;
  CardList<BudgetAlert> alerts_{on(&BudgetMonitorPage::alert_row)};
};

}  // namespace

kit::Page* create_budget_monitor_page(const app_state::AppState&) { return &kit::make<BudgetMonitorPage>(); }

}  // namespace ui::budget_monitor
