#include "ui/pages/budget_monitor/dialogs.h"

#include "base/numbers.h"
#include "business/billing/budget.h"
#include "business/billing/budget_texts.h"
#include "db/budget_db.h"
#include "models/billing_category.h"

namespace ui::budget_monitor {
namespace {

using namespace kit;
using business::budget::BudgetEngine;
using models::billing_category::respite_and_short_term;
using models::budget::Budget;

class LimitForm : public FormWindow {
 public:
  LimitForm(Gtk::Widget* owner, const Budget& budget)
      : FormWindow(owner, "Budget-Limit - " + budget.patient_name),
        patient_id_(budget.patient_id),
        patient_(budget.patient_name) {
    add({text(rich("<b>Limit festlegen für {} ({})</b>", budget.patient_name, budget.billing_category))});
    add_row({{"Jahr:", narrow(year_)}, {"Kategorie:", category_}});
    add({amount_, notes_});

    offer_years(year_.on_change(on(&LimitForm::show_stored)), 2);
    const std::string& own = budget.billing_category;
    const std::string category = own == "SGB XI §39" || own == "SGB XI §42" ? respite_and_short_term : own;
    category_.on_change(on(&LimitForm::show_stored)).select_stored(category, category);
    // Last year's row is where somebody begins who has the new limits at hand.
    const int year = static_cast<int>(budget.period_start.year()), this_year = base::dates::this_year();
    if (year >= this_year || limit_of(this_year)) year_.select_stored(year, fmt::to_string(year));
    show_stored();
    set_focus(amount_);
  }

  const std::string& told() const { return told_; }

 private:
  std::optional<models::budget::BudgetLimit> limit_of(int year) const {
    return with_store(&db::budget_db::BudgetDb::get_limit_at, patient_id_, category_.chosen().value_or(""),
                      date::year(year) / 1 / 1)
        .value_or(std::nullopt);
  }

  // Of the chosen year and category, as long as nobody typed anything.
  void show_stored() {
    read_ = limit_of(year_.chosen().value_or(0));
    if (shown_ != std::pair(amount_.typed(), notes_.typed())) return;
    amount_.set(read_ ? fmt::format("{:.2f}", read_->limit_amount) : "");
    notes_.set(read_ ? read_->notes : "");
    shown_ = {amount_.typed(), notes_.typed()};
  }

  Result<> store() override {
    const auto amount = base::numbers::parse_euros(amount_.typed());
    if (!amount)
      return fail(
          fmt::format("'{}' ist kein Betrag. Bitte geben Sie das Limit ohne Tausenderpunkt ein, zum Beispiel 1500,50.",
                      amount_.typed()));
    const date::year year(take(year_.value()));
    const std::string category = take(category_.value());
    told_ =
        fmt::format("Limit für {} gespeichert: {}, {}, {:.2f} €.", static_cast<int>(year), patient_, category, *amount);
    return BudgetEngine::set_budget_limit(patient_id_, category, year / 1 / 1, year / 12 / 31, *amount, notes_.typed(),
                                          read_);
  }

  const std::int64_t patient_id_;
  const std::string patient_;
  Choice<int> year_;
  Choice<std::string> category_{choices_of({"SGB V", "SGB XI", "SGB XI §45b", respite_and_short_term, "Privat"})};
  DigitsField amount_{"Limit-Betrag (€)"};
  TextField notes_{"Notiz (optional)"};
  std::optional<models::budget::BudgetLimit> read_;  // of the chosen year and category
  std::pair<std::string, std::string> shown_;
  std::string told_;
};

void show_report(Gtk::Widget* owner, const std::string& title, windows::Size size, const Items& items) {
  auto* dialog = new Dialog(owner, title, size);
  dialog->add(items);
  dialog->add_buttons({dialog->close_button()});
  windows::present(dialog);
}

}  // namespace

void offer_years(Choice<int>& choice, int years_back) {
  const int this_year = base::dates::this_year();
  Choices<int> years;
  for (int year = this_year + 1; year >= this_year - years_back; --year) years.emplace_back(year, fmt::to_string(year));
  choice.offer(years);
  choice.select(this_year);
}

void show_limit_dialog(Gtk::Widget* owner, const Budget& budget, sigc::slot<void(const std::string&)> stored) {
  auto& form = windows::open<LimitForm>(owner, budget);
  form.signal_stored().connect([&form, stored] { stored(form.told()); });
}

void show_history_dialog(Gtk::Widget* owner, const Budget& budget) {
  Output& ledger = make<Output>(14);
  ledger.set(business::budget_texts::history(BudgetEngine::get_transactions(budget.patient_id, 50)));
  show_report(owner, "Budget-Verlauf - " + budget.patient_name, {760},
              {text(rich("<b>Transaktionen für {} ({})</b>", budget.patient_name, budget.billing_category)), ledger});
}

void show_projection_dialog(Gtk::Widget* owner, const Budget& budget) {
  Text lines;
  for (const auto& [line, color] :
       business::budget_texts::outlook(BudgetEngine::compute_projections(budget.patient_id)))
    lines += (color ? colored(color, line) : line) + "\n";
  show_report(owner, "Budget-Prognose - " + budget.patient_name, {550, 400},
              {text(rich("<b>Prognose für {}</b>", budget.patient_name)), mono(lines)});
}

}  // namespace ui::budget_monitor
