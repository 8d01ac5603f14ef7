#include "business/billing/pricing.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"
#include "business/billing/plausibility.h"
#include "db/config_db.h"
#include "db/with_store.h"

namespace business::pricing {
namespace {

using base::Result;
using base::take;
using db::service_catalog_db::ServiceCatalogDb;
using models::billing_category::BillingCategory;
using models::billing_category::from_str;
using models::care_service::CareService;
using models::invoice::InvoiceItem;

constexpr char unreadable[] = "Fehler beim Laden der Preise: ";

struct Rates {
  std::string_view service_type;
  double sgb_v, sgb_xi, privat;
};

constexpr double default_rate = 0.50;
// clang-format off
constexpr Rates built_in_rates[] = {
    {"Absaugen",                       1.00, 0.50, 0.50},
    {"Behandlungspflege",              0.78, 0.50, 0.95},
    {"Betreuung",                      0.50, 0.45, 0.60},
    {"Blutdruckmessung",               0.55, 0.50, 0.50},
    {"Blutzuckermessung",              0.60, 0.50, 0.50},
    {"Ernährung",                      0.50, 0.50, 0.65},
    {"Grundpflege",                    0.50, 0.52, 0.68},
    {"Hauswirtschaftliche Leistungen", 0.50, 0.38, 0.55},
    {"Injektion",                      1.20, 0.50, 1.50},
    {"Katheterversorgung",             1.10, 0.50, 0.50},
    {"Kompressionstherapie",           0.85, 0.50, 0.50},
    {"Körperpflege",                   0.50, 0.55, 0.72},
    {"Medikamentengabe",               0.65, 0.50, 0.85},
    {"Mobilität",                      0.50, 0.48, 0.62},
    {"Sondenkost",                     0.70, 0.50, 0.50},
    {"Unterstützung im Alltag",        0.50, 0.58, 0.75},
    {"Verbandwechsel",                 0.90, 0.50, 1.10}};
// clang-format on

constexpr double reference_punktwert = 0.0975;

Result<std::optional<double>> saved_punktwert() {
  return db::with_store(&db::config_db::ConfigDb::get, punktwert_key).map([](const std::optional<std::string>& stored) {
    return leistungskomplexe::parse_punktwert(stored.value_or(""));
  });
}

// The budgets within SGB XI fall back on its prices.
std::string price_category(const std::string& category) {
  const BillingCategory kind = from_str(category);
  return kind == BillingCategory::SgbV || kind == BillingCategory::Privat ? category : as_str(BillingCategory::SgbXi);
}

}  // namespace

double rate_for_service(std::string_view service_type, std::string_view category) {
  const Rates* rates = std::ranges::find(built_in_rates, service_type, &Rates::service_type);
  if (rates == std::end(built_in_rates)) return default_rate;
  if (category == as_str(BillingCategory::SgbV)) return rates->sgb_v;
  if (category == as_str(BillingCategory::SgbXi)) return rates->sgb_xi;
  return category == as_str(BillingCategory::Privat) ? rates->privat : default_rate;
}

std::string shown_rate(double euros) {
  const std::string two = fmt::format("{:.2f}", euros);
  return base::numbers::parse<double>(two) == euros ? two : base::numbers::shortest(euros);
}

Result<double> lk_pricing_from_config() {
  return saved_punktwert().map([](std::optional<double> saved) { return saved.value_or(reference_punktwert); });
}

Result<Pricing> Pricing::open() {
  const auto read = [] {
    Pricing pricing(take(saved_punktwert()), take(ServiceCatalogDb::open()));
    for (const auto& type : take(pricing.catalogue_.get_pricing_service_types()))
      pricing.types_.emplace(type.name, Type{leistungskomplexe::find_lk(type.lk_code.value_or("")), type.category});
    for (const auto& price : take(pricing.catalogue_.get_all_prices())) pricing.priced_.insert(price.service_type_name);
    return pricing;
  };
  return base::prefixed(unreadable, db::attempt(read));
}

const leistungskomplexe::LkDefinition* Pricing::lk_for_service(const std::string& service_type) const {
  const auto found = types_.find(service_type);
  return found == types_.end() ? nullptr : found->second.lk;
}

Result<std::vector<InvoiceItem>> Pricing::build_invoice_items(const std::vector<CareService>& services,
                                                              const std::string& category, bool insured) {
  return db::attempt([&] {
    std::vector<InvoiceItem> items;
    for (const CareService& service : services) items.push_back(line_for(service, category, insured));
    return items;
  });
}

Result<bool> Pricing::goes_by_minutes(const CareService& service) {
  return db::attempt([&] {
    if (lk_for_service(service.service_type) && from_str(service.billing_category) == BillingCategory::SgbXi)
      return false;
    const Price& price = price_of(service, service.billing_category);
    return !price || !price->flat_rate_per_visit;
  });
}

std::set<std::string> Pricing::doubts() const {
  auto doubts = doubts_;
  for (const auto& [type, payers] : insured_payers_)
    doubts.insert(fmt::format("'{}': Im Katalog steht die Leistungsart nicht unter 'Privat', aber {} {}.", type,
                              payers.size(),
                              payers.size() == 1 ? "versicherter Patient zahlt" : "versicherte Patienten zahlen"));
  return doubts;
}

InvoiceItem Pricing::line_for(const CareService& service, const std::string& category, bool insured) {
  InvoiceItem item{.care_service_id = service.id,
                   .service_type = service.service_type,
                   .service_date = service.service_date,
                   .duration_minutes = service.duration_minutes,
                   .billing_category = category};
  const auto type = types_.find(service.service_type);
  const bool is_private = from_str(category) == BillingCategory::Privat;
  if (is_private && insured && type != types_.end() && type->second.category != as_str(BillingCategory::Privat))
    insured_payers_[service.service_type].insert(service.patient_id);
  const auto* lk = lk_for_service(service.service_type);
  if (const auto conflict = plausibility::category_conflict(service.service_type, category); !conflict.empty())
    doubts_.insert(fmt::format("'{}' {}.", service.service_type, conflict));
  else if (lk && from_str(category) == BillingCategory::SgbV)
    doubts_.insert(fmt::format("'{}' hat einen Leistungskomplex (SGB XI), wird aber als SGB V abgerechnet.",
                               service.service_type));
  std::string gap;
  if (lk && from_str(category) == BillingCategory::SgbXi) {
    item.service_type = fmt::format("LK {} – {}", lk->code, lk->name);
    item.rate_per_minute = punktwert_.value_or(reference_punktwert);
    item.amount = leistungskomplexe::price(*lk, item.rate_per_minute);
    if (!punktwert_)
      doubts_.insert(fmt::format("Im Leistungskatalog ist kein Punktwert gespeichert. Berechnet werden {} €/Punkt.",
                                 shown_rate(item.rate_per_minute)));
  } else {
    const Price& price = price_of(service, category);
    item.rate_per_minute =
        price ? price->rate_per_minute : rate_for_service(service.service_type, price_category(category));
    item.amount = base::numbers::whole_cents(service.duration_minutes * item.rate_per_minute);
    if (price) {
      if (price->flat_rate_per_visit) item.amount = base::numbers::whole_cents(*price->flat_rate_per_visit);
      item.service_type_id = price->service_type_id;
      item.catalog_price_id = price->id;
    } else if (priced_.contains(service.service_type)) {
      gap = "Kein Preis im Katalog gilt für diese Kategorie und diesen Tag.";
    } else if (is_private && type == types_.end()) {
      gap = "Die Leistungsart fehlt im Katalog, also zahlt der Patient.";
    } else if (item.rate_per_minute == default_rate) {
      gap = "Im Katalog steht kein Preis.";
    }
  }
  if (item.amount == 0)
    doubts_.insert(fmt::format("'{}': {} 0.00 €.", service.service_type,
                               service.duration_minutes == 0 ? "Leistungen ohne Minuten kosten" : "Der Preis ist"));
  else if (!gap.empty())
    doubts_.insert(fmt::format("'{}': {} Berechnet werden {} €/Min.", service.service_type, gap,
                               shown_rate(item.rate_per_minute)));
  return item;
}

const Pricing::Price& Pricing::price_of(const CareService& service, const std::string& category) {
  const Price& own = catalogue_price(service, category);
  return own ? own : catalogue_price(service, price_category(category));
}

const Pricing::Price& Pricing::catalogue_price(const CareService& service, const std::string& category) {
  const std::tuple question{service.service_type, category, service.service_date};
  if (!prices_.contains(question))
    prices_.emplace(question, take(catalogue_.get_active_price_by_service_name(service.service_type, category,
                                                                               service.service_date),
                                   unreadable));
  return prices_.at(question);
}

}  // namespace business::pricing
