#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "business/billing/leistungskomplexe.h"
#include "db/service_catalog_db.h"
#include "models/care_service.h"
#include "models/invoice.h"

namespace business::pricing {

// Euros a minute for a service that has no price in the catalogue.
double rate_for_service(std::string_view service_type, std::string_view category);

// What services cost. It asks the catalogue each question once, so it lives for one run and no longer. A catalogue that
// cannot be read has no prices.
class Pricing {
 public:
  explicit Pricing(double punktwert);

  // The Leistungskomplex of the active service type of that name, the oldest of them; null where it has none.
  const leistungskomplexe::LkDefinition* lk_for_service(const std::string& service_type) const;

  // A line for each service: by its Leistungskomplex where the category is "SGB XI" itself, else by the catalogue's
  // price on the day of the service, else by the built-in rate.
  std::vector<models::invoice::InvoiceItem> build_invoice_items(
      const std::vector<models::care_service::CareService>& services, const std::string& category);

 private:
  using Price = std::optional<models::service_catalog::PriceListItem>;

  models::invoice::InvoiceItem line_for(const models::care_service::CareService& service, const std::string& category);
  const Price& catalogue_price(const models::care_service::CareService& service, const std::string& category);

  double punktwert_;
  base::Result<db::service_catalog_db::ServiceCatalogDb> catalogue_;
  std::map<std::string, const leistungskomplexe::LkDefinition*> lks_;
  std::map<std::tuple<std::string, std::string, base::dates::Date>, Price> prices_;
};

}  // namespace business::pricing
