#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "business/billing/leistungskomplexe.h"
#include "db/service_catalog_db.h"
#include "models/care_service.h"
#include "models/invoice.h"

namespace business::pricing {

// The configuration's key of the point value, which is stored as it was typed.
inline constexpr char punktwert_key[] = "lk_punktwert";

// What one point of a Leistungskomplex is worth, in euros. Without a usable setting it is the reference value.
base::Result<double> lk_pricing_from_config();

// Euros a minute for a service that has no price in the catalogue.
double rate_for_service(std::string_view service_type, std::string_view category);

// What a minute costs, with all its decimals, and two at least: "0.50", "0.875".
std::string shown_rate(double euros);

// What services cost. It asks the catalogue each question once, so it lives for one run and no longer.
class Pricing {
 public:
  // Fails unless the point value and the whole catalogue can be read: an invoice at the wrong price looks like any
  // other.
  static base::Result<Pricing> open();

  // The Leistungskomplex of the service type that prices that name; null where it has none.
  const leistungskomplexe::LkDefinition* lk_for_service(const std::string& service_type) const;

  // A line for each service: by its Leistungskomplex where the category is "SGB XI" itself, else by the catalogue's
  // price on the day of the service, else by the built-in rate; each in whole cents. The services are one patient's.
  base::Result<std::vector<models::invoice::InvoiceItem>> build_invoice_items(
      const std::vector<models::care_service::CareService>& services, const std::string& category, bool insured);

  // Whether it costs nothing without minutes, in its own category.
  base::Result<bool> goes_by_minutes(const models::care_service::CareService& service);

  // What looks like a slip in the catalogue: a line for each service type whose lines so far got a built-in rate or
  // cost nothing, unless it has a built-in rate of its own and no price; for each that the insurer's other branch pays;
  // for each private one that the catalogue lacks, or that it has under another category while somebody insured would
  // pay, whatever its price; and one where points counted without a saved value.
  std::set<std::string> doubts() const;

 private:
  struct Type {
    const leistungskomplexe::LkDefinition* lk;  // null where it has none
    std::string category;
  };
  using Price = std::optional<models::service_catalog::PriceListItem>;

  Pricing(std::optional<double> punktwert, db::service_catalog_db::ServiceCatalogDb catalogue)
      : punktwert_(punktwert), catalogue_(std::move(catalogue)) {}

  models::invoice::InvoiceItem line_for(const models::care_service::CareService& service, const std::string& category,
                                        bool insured);
  const Price& price_of(const models::care_service::CareService& service, const std::string& category);
  const Price& catalogue_price(const models::care_service::CareService& service, const std::string& category);

  std::optional<double> punktwert_;  // absent where nobody has saved one
  db::service_catalog_db::ServiceCatalogDb catalogue_;
  std::map<std::string, Type> types_;  // by the names that they price
  std::set<std::string> priced_;       // names with a price, in whatever category and on whatever days
  std::set<std::string> doubts_;
  std::map<std::string, std::set<std::int64_t>> insured_payers_;  // by types that are not private in the catalogue
  std::map<std::tuple<std::string, std::string, base::dates::Date>, Price> prices_;
};

}  // namespace business::pricing
