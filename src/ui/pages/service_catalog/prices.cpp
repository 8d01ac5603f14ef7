#include "base/numbers.h"
#include "business/billing/leistungskomplexe.h"
#include "business/billing/pricing.h"
#include "db/service_catalog_db.h"
#include "ui/kit/kit.h"
#include "ui/pages/service_catalog/tabs.h"

using namespace ui::kit;
using db::service_catalog_db::ServiceCatalogDb;
using namespace models::service_catalog;
using business::leistungskomplexe::find_lk;

namespace ui::service_catalog {
namespace {

class PriceForm : public FormWindow {
 public:
  explicit PriceForm(Gtk::Widget* owner) : FormWindow(owner, "Neuer Preis") {
    const auto active = with_store(&ServiceCatalogDb::get_active_service_types);
    status_.report(active);
    types_ = active.value_or(std::vector<ServiceType>());
    Choices<std::int64_t> types;
    for (const ServiceType& type : types_) types.emplace_back(type.id, fmt::format("{} (ID:{})", type.name, type.id));
    type_.on_change(on(&PriceForm::follow_type)).offer(types);
    const auto& categories = models::billing_category::texts;
    category_.offer(choices_of({categories.begin(), categories.end()}));
    follow_type();
    rate_.set(0);
    from_.set(base::dates::today());
    add_fields({{"Leistungsart:", type_},
                {"Abrechnungskategorie:", category_},
                {"Preis pro Minute (€):", rate_},
                {"Pauschalpreis pro Besuch (€, optional):", flat_rate_},
                {"Gültig ab (YYYY-MM-DD):", from_},
                {"Gültig bis (optional, YYYY-MM-DD):", until_},
                {"Notizen:", notes_}});
  }

  // Why the price that was stored will never count; empty where it will.
  std::string overruled() const {
    const ServiceType* type = chosen_type();
    const auto* lk = type ? find_lk(type->lk_code.value_or("")) : nullptr;
    if (!lk || category_.chosen() != as_str(BillingCategory::SgbXi)) return "";
    return fmt::format("Unter SGB XI gilt für '{}' der Leistungskomplex {} und nicht dieser Preis.", type->name,
                       lk->code);
  }

 private:
  const ServiceType* chosen_type() const {
    const auto found = std::ranges::find(types_, type_.chosen(), &ServiceType::id);
    return found == types_.end() ? nullptr : &*found;
  }

  void follow_type() {
    if (const ServiceType* type = chosen_type())
      category_.select(as_str(models::billing_category::from_str(type->category)));  // "Alle": private
  }

  Result<> store() override {
    if (!type_.chosen()) return fail("Bitte legen Sie zuerst eine aktive Leistungsart an.");
    PriceListItem price;
    price.service_type_id = *type_.chosen();
    price.billing_category = take(category_.value());
    price.rate_per_minute = take(rate_.value());
    if (const auto flat_rate = take(flat_rate_.optional_value()); flat_rate != 0) price.flat_rate_per_visit = flat_rate;
    price.valid_from = take(from_.optional_value()) ? from_.trimmed() : "";
    if (take(until_.optional_value())) price.valid_until = until_.trimmed();
    // It would hold on no day, and its service be billed at the built-in rate.
    if (price.valid_until && *price.valid_until < price.valid_from)
      return fail("Gültig bis: Das Ende liegt vor dem Beginn.");
    price.notes = notes_.trimmed();
    return stored(with_store(&ServiceCatalogDb::insert_price, price));
  }

  std::vector<ServiceType> types_;
  Choice<std::int64_t> type_;
  Choice<std::string> category_;
  AmountField rate_{"", Money::rate}, flat_rate_{"z.B. 5.00"};
  DateField from_{"", DateForm::iso}, until_{"z.B. 2026-12-31", DateForm::iso};
  TextField notes_;
};

class PricesTab : public View {
 public:
  PricesTab() {
    add({row({new_button("Neuer Preis", on(&PricesTab::add_price)), refresh_button(on(&PricesTab::refill))}), prices_});
  }

  void refill() override { prices_.fill(with_store(&ServiceCatalogDb::get_all_prices), "Keine Preise definiert."); }

 private:
  static std::string terms_of(const PriceListItem& price) {
    using base::numbers::whole_cents;
    const std::string flat_rate =
        price.flat_rate_per_visit ? fmt::format(" {:.2f}€/Besuch", whole_cents(*price.flat_rate_per_visit)) : "";
    const std::string validity =
        price.valid_until ? fmt::format("{} → {}", price.valid_from, *price.valid_until) : "ab " + price.valid_from;
    return fmt::format("{}  |  {}€/Min{}  |  {}", price.billing_category,
                       business::pricing::shown_rate(price.rate_per_minute), flat_rate, validity);
  }

  Item card(const PriceListItem& price) {
    return row({wide(text(rich("<b>{}</b>  |  {}", price.service_type_name, terms_of(price)))),
                button("Löschen", on(&PricesTab::ask_to_remove, price))});
  }

  void add_price() {
    auto& form = windows::open<PriceForm>(this);
    form.signal_stored().connect(on(&PricesTab::after_storing, &form));
  }

  void after_storing(const PriceForm* form) {
    refill();
    if (const std::string why = form->overruled(); !why.empty()) show_message(this, "Hinweis", why);
  }

  void ask_to_remove(const PriceListItem& price) {
    ask(this,
        {"Preis wirklich löschen?",
         fmt::format("{}  |  {}\n\nDas {}", price.service_type_name, terms_of(price), holds_from_now_on)},
        on(&PricesTab::remove, price.id));
  }

  void remove(std::int64_t id) {
    if (const auto removed = with_store(&ServiceCatalogDb::delete_price, id); !removed)
      show_not_deleted(this, removed.error());
    refill();
  }

  CardList<PriceListItem> prices_{on(&PricesTab::card)};
};

}  // namespace

View& create_prices_tab() { return make<PricesTab>(); }

}  // namespace ui::service_catalog
