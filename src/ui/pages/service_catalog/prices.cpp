#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "ui/kit/combo_box_compat.h"
#include "ui/pages/service_catalog/tabs.h"
#include "ui/kit/labels.h"
#include "ui/kit/windows.h"

using base::take;
using models::service_catalog::PriceListItem;
using models::service_catalog::ServiceType;

namespace ui::service_catalog {
namespace {

base::Result<double> typed_euros(const std::string& what, const Gtk::Entry& entry) {
  const auto amount = base::numbers::parse_amount(entry.get_text().raw());
  if (!amount || *amount < 0) return base::fail(what + ": Bitte geben Sie einen Betrag ein, zum Beispiel 0,80.");
  return *amount;
}

// The day as it is stored; an empty entry stands for none.
base::Result<std::string> typed_day(const std::string& what, const Gtk::Entry& entry) {
  const std::string day(base::text::trim(entry.get_text().raw()));
  if (day.empty() || base::dates::parse_date(day)) return day;
  return base::fail(what + ": Bitte geben Sie ein Datum wie 2026-12-31 ein.");
}

class PriceForm : public windows::FormWindow {
 public:
  explicit PriceForm(Gtk::Window* parent) : FormWindow(parent, "Neuer Preis") {
    set_default_size(400, -1);
    std::vector<std::pair<std::string, std::string>> types;
    const auto active = ServiceCatalogDb::open().and_then(
        [](const ServiceCatalogDb& catalog) { return catalog.get_active_service_types(); });
    for (const ServiceType& type : active.value_or(std::vector<ServiceType>()))
      types.emplace_back(fmt::to_string(type.id), fmt::format("{} (ID:{})", type.name, type.id));
    std::tie(type_, type_ids_) = combo_box_compat::combo_from_items(types);
    add_field("Leistungsart:", *type_);
    const auto& categories = models::billing_category::texts;
    category_ = combo_box_compat::combo_from_texts({categories.begin(), categories.end()}).first;
    add_field("Abrechnungskategorie:", *category_);
    rate_.set_text("0.00");
    add_entry("Preis pro Minute (€):", rate_, 8);
    flat_rate_.set_placeholder_text("z.B. 5.00");
    add_entry("Pauschalpreis pro Besuch (€, optional):", flat_rate_, 8);
    from_.set_text(PriceListItem().valid_from);
    add_entry("Gültig ab (YYYY-MM-DD):", from_, 12);
    until_.set_placeholder_text("z.B. 2026-12-31");
    add_entry("Gültig bis (optional, YYYY-MM-DD):", until_, 12);
    add_field("Notizen:", notes_);
  }

 private:
  void add_entry(const std::string& caption, Gtk::Entry& entry, int characters) {
    entry.set_width_chars(characters);
    entry.set_halign(Gtk::Align::START);
    add_field(caption, entry);
  }

  base::Result<> store() override {
    const auto type = combo_box_compat::combo_active_id(*type_, type_ids_.ids);
    if (!type) return base::fail("Bitte legen Sie zuerst eine aktive Leistungsart an.");
    return db::attempt([&] {
      PriceListItem price;
      price.service_type_id = *base::numbers::parse<std::int64_t>(*type);
      price.billing_category = *combo_box_compat::combo_active_text(*category_);
      price.rate_per_minute = take(typed_euros("Preis pro Minute", rate_));
      if (!base::text::trim(flat_rate_.get_text().raw()).empty())
        price.flat_rate_per_visit = take(typed_euros("Pauschalpreis pro Besuch", flat_rate_));
      if (price.flat_rate_per_visit == 0) price.flat_rate_per_visit.reset();
      price.valid_from = take(typed_day("Gültig ab", from_));
      price.valid_until = take(typed_day("Gültig bis", until_));
      if (price.valid_until == "") price.valid_until.reset();
      price.notes = base::text::trim(notes_.get_text().raw());
      take(take(ServiceCatalogDb::open()).insert_price(price));
    });
  }

  Gtk::DropDown* type_;
  combo_box_compat::ComboModel type_ids_;
  Gtk::DropDown* category_;
  Gtk::Entry rate_, flat_rate_, from_, until_, notes_;
};

class PricesTab : public ListTab {
 public:
  explicit PricesTab(const app_state::AppState& state) : ListTab(state, "Neuer Preis", "Keine Preise definiert.") {}

 private:
  void add() override {
    windows::open<PriceForm>(state_.get_window())
        .signal_stored()
        .connect(sigc::mem_fun(*this, &PricesTab::refresh_lists));
  }

  base::Result<Rows> read_rows(const ServiceCatalogDb& catalog) override {
    return catalog.get_all_prices().map([this](const std::vector<PriceListItem>& prices) {
      Rows rows;
      for (const PriceListItem& price : prices) rows.emplace_back(price.id, &make_row_of(price));
      return rows;
    });
  }

  Gtk::Box& make_row_of(const PriceListItem& price) {
    using base::numbers::whole_cents;
    const std::string flat_rate =
        price.flat_rate_per_visit ? fmt::format(" {:.2f}€/Besuch", whole_cents(*price.flat_rate_per_visit)) : "";
    const std::string validity =
        price.valid_until ? fmt::format("{} → {}", price.valid_from, *price.valid_until) : "ab " + price.valid_from;
    auto& details = make_details(
        fmt::format("<b>{}</b>  |  {}  |  {:.2f}€/Min{}  |  {}", utils::escape_markup(price.service_type_name),
                    utils::escape_markup(price.billing_category), whole_cents(price.rate_per_minute), flat_rate,
                    utils::escape_markup(validity)));
    auto& removal = *Gtk::make_managed<Gtk::Button>("Löschen");
    removal.set_valign(Gtk::Align::CENTER);
    removal.signal_clicked().connect(sigc::bind(sigc::mem_fun(*this, &PricesTab::ask_to_delete), price.id));
    auto& row = make_row();
    row.append(details);
    row.append(removal);
    return row;
  }

  void ask_to_delete(std::int64_t id) {
    remove("Preis wirklich löschen?", [id](ServiceCatalogDb catalog) { return catalog.delete_price(id); });
  }
};

}  // namespace

Gtk::Widget* create_prices_tab(const app_state::AppState& state) { return Gtk::make_managed<PricesTab>(state); }

}  // namespace ui::service_catalog
