#include "ui/pages/billing/page.h"

#include "base/numbers.h"
#include "ui/kit/new_day.h"
#include "ui/pages/billing/category_tab.h"

namespace ui::billing {
namespace {

using namespace kit;

class BillingPage : public Page {
 public:
  BillingPage()
      : Page("Abrechnung",
             "Abrechnung (SGB V / SGB XI / Privat) — Erstellen und verwalten Sie Rechnungen nach SGB V, SGB XI oder "
             "privat.\nJede Rechnung durchläuft den Status: geplant → erstellt → gesendet → bezahlt.") {
    for (DigitsField* field : {&month_, &year_}) field->on_enter(on(&BillingPage::show_month));
    for (const char* category : {"SGB V", "SGB XI", "Privat"})
      tabs_.with({{category, make<CategoryTab>(category, on(&BillingPage::chosen_month))}});
    add({row({captioned("Monat:", month_), captioned("Jahr:", year_), refresh_button(on(&BillingPage::show_month))}),
         tabs_});
  }

  void refill() override {
    current_.follow();
    show_month();
  }

 private:
  void show_month() { tabs_.refill(); }

  ChosenMonth chosen_month() {
    const auto typed_month = base::numbers::parse<std::uint32_t>(month_.typed());
    const auto typed_year = base::numbers::parse<std::int32_t>(year_.typed());
    const unsigned month = typed_month.value_or(static_cast<unsigned>(current_.filled().month()));
    const int year = typed_year.value_or(static_cast<int>(current_.filled().year()));
    if (month < 1 || month > 12 || year < -9999 || year > 9999) return {};
    return {date::year(year) / date::month(month), !typed_month || !typed_year};
  }

  DigitsField month_{"Monat (1-12)", 4}, year_{"Jahr", 6};
  CurrentMonth current_{month_, year_};
  Tabs tabs_;
};

}  // namespace

kit::Page* create_billing_page(const app_state::AppState&) { return &kit::make<BillingPage>(); }

}  // namespace ui::billing
