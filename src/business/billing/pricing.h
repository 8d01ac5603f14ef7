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

// What services cost. It asks the catalogue each question once, so it lives for one run and no longer.
class Pricing {
 public:
  // Fails unless the point value and the whole catalogue can be read: an invoice at the wrong price looks like any
  // other.
  static base::Result<Pricing> open();

  // The Leistungskomplex of the active service type of that name, the oldest of them; null where it has none.
  const leistungskomplexe::LkDefinition* lk_for_service(const std::string& service_type) const;

  // A line for each service: by its Leistungskomplex where the category is "SGB XI" itself, else by the catalogue's
  // price on the day of the service, else by the built-in rate.
  base::Result<std::vector<models::invoice::InvoiceItem>> build_invoice_items(
      const std::vector<models::care_service::CareService>& services, const std::string& category);

  // Whether that line has the built-in rate although the catalogue prices its service on other days.
  bool falls_between_prices(const models::invoice::InvoiceItem& item) const;

 private:
  using Price = std::optional<models::service_catalog::PriceListItem>;

  Pricing(double punktwert, db::service_catalog_db::ServiceCatalogDb catalogue)
      : punktwert_(punktwert), catalogue_(std::move(catalogue)) {}

  models::invoice::InvoiceItem line_for(const models::care_service::CareService& service, const std::string& category);
  const Price& catalogue_price(const models::care_service::CareService& service, const std::string& category);

  double punktwert_;
  db::service_catalog_db::ServiceCatalogDb catalogue_;
  std::map<std::string, const leistungskomplexe::LkDefinition*> lks_;
  std::set<std::pair<std::string, std::string>> priced_;  // service type and category, on whatever days
  std::map<std::tuple<std::string, std::string, base::dates::Date>, Price> prices_;
};

}  // namespace business::pricing
