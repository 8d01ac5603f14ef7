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

// The services that took the category of their type.
struct Recategorised {
  std::int64_t type_id = 0;
  int number = 0;
  std::string first_day;  // "2025-03-07"
};

// The service catalogue: what can be billed, and at what price. Prices are added and deleted, never changed.
class ServiceCatalogDb {
 public:
  static Result<ServiceCatalogDb> open(const std::filesystem::path& file = data_dir::db_path());

  // By name.
  Result<std::vector<ServiceType>> get_all_service_types() const;
  Result<std::vector<ServiceType>> get_active_service_types() const;
  // For each name the type that prices the services of that name: the oldest active one, or else the inactive one that
  // was entered last.
  Result<std::vector<ServiceType>> get_pricing_service_types() const;
  Result<std::optional<ServiceType>> get_service_type_by_id(std::int64_t id) const;

  // No type takes the name of another active one, capitals and blanks aside, nor that of an inactive one with services
  // that stand on no invoice yet: it would price them. Services that were recorded under the name while no type had it
  // are private. Unless they are billed, they now follow the type, which may take a while.
  Result<Recategorised> insert_service_type(const ServiceType& type);
  // Replaces the one that was `read`, unless somebody else has changed it. A new name and a new category also go to the
  // services that it prices and that stand on no invoice yet; a category only to those that had the type's old one. One
  // that is renamed or active again takes along what a new one would.
  Result<Recategorised> update_service_type(const ServiceType& type, const ServiceType& read);
  // The number of rows deleted. A type takes its prices with it, and stays while it prices services that stand on no
  // invoice yet.
  Result<int> delete_service_type(std::int64_t id);

  // Newest first.
  Result<std::vector<PriceListItem>> get_all_prices() const;
  Result<std::int64_t> insert_price(const PriceListItem& price);
  Result<int> delete_price(std::int64_t id);

  // What the type that prices a name asks in one billing category on the day of the service; of several prices the one
  // that began last, and of those the one that was entered last.
  Result<std::optional<PriceListItem>> get_active_price_by_service_name(
      const std::string& name, const std::string& billing_category, base::dates::Date day = base::dates::today()) const;

 private:
  bool prices_its_name(const ServiceType& type) const;
  std::int64_t count_unbilled(const ServiceType& type) const;
  void expect_free_name(const ServiceType& type, const std::optional<ServiceType>& before) const;
  void take_along_unknown(const ServiceType& type, Recategorised& moved);
  void hand_over_unbilled(const ServiceType& before, const ServiceType& after, Recategorised& moved);

  explicit ServiceCatalogDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::service_catalog_db
