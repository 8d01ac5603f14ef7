#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/service_catalog.h"

namespace db::service_catalog_db {

using models::service_catalog::PriceListItem;
using models::service_catalog::ServiceType;

// The service catalogue: what can be billed, and at what price. Prices are added and deleted, never changed.
class ServiceCatalogDb {
 public:
  static Result<ServiceCatalogDb> open(const std::filesystem::path& file = data_dir::db_path());

  // By name.
  Result<std::vector<ServiceType>> get_all_service_types() const;
  Result<std::vector<ServiceType>> get_active_service_types() const;
  Result<std::optional<ServiceType>> get_service_type_by_id(std::int64_t id) const;

  // The id of the new row.
  Result<std::int64_t> insert_service_type(const ServiceType& type);
  // The number of rows changed or deleted. A deleted service type takes its prices with it.
  Result<int> update_service_type(const ServiceType& type);
  Result<int> delete_service_type(std::int64_t id);

  // Newest first.
  Result<std::vector<PriceListItem>> get_all_prices() const;
  Result<std::int64_t> insert_price(const PriceListItem& price);
  Result<int> delete_price(std::int64_t id);

  // The price of an active service type in one billing category on the day of the service; of several the one that
  // began last.
  Result<std::optional<PriceListItem>> get_active_price_by_service_name(
      const std::string& name, const std::string& billing_category, base::dates::Date day = base::dates::today()) const;

 private:
  explicit ServiceCatalogDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::service_catalog_db
