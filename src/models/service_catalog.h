#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"
#include "models/billing_category.h"

namespace models::service_catalog {

using billing_category::as_str;
using billing_category::BillingCategory;

// The category of a service type that is billed to whoever pays.
inline constexpr char every_category[] = "Alle";

// What a service is recorded under whose type has that category.
inline std::string category_of_services(const std::string& of_type) {
  return of_type == every_category ? as_str(BillingCategory::Privat) : of_type;
}

// A service that can be billed. Its times are texts as SQLite writes them.
struct ServiceType {
  std::int64_t id = 0;
  std::string name;
  std::string description;
  std::int32_t default_duration_minutes = 30;
  std::string category = as_str(BillingCategory::SgbV);
  std::optional<std::string> lk_code;  // absent where the service is billed by time
  bool active = true;
  std::string created_at;
  std::string updated_at;

  bool operator==(const ServiceType&) const = default;

  static constexpr const char* record_name = "ServiceType";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &ServiceType::id),
                      field("name", &ServiceType::name),
                      field("description", &ServiceType::description),
                      field("default_duration_minutes", &ServiceType::default_duration_minutes),
                      field("category", &ServiceType::category),
                      field("lk_code", &ServiceType::lk_code),
                      field("active", &ServiceType::active),
                      field("created_at", &ServiceType::created_at),
                      field("updated_at", &ServiceType::updated_at)};
  }
};

// What a service type costs in one billing category, from one day to another, both included. An empty start lies before
// every day, an absent end after.
struct PriceListItem {
  std::int64_t id = 0;
  std::int64_t service_type_id = 0;
  std::string service_type_name;  // read with the price, not stored with it
  std::string billing_category = as_str(BillingCategory::SgbV);
  double rate_per_minute = 0;                 // euros
  std::optional<double> flat_rate_per_visit;  // euros, in place of the minutes
  std::string valid_from = base::dates::format(base::dates::today());
  std::optional<std::string> valid_until;
  std::string notes;
  std::string created_at;
  std::string updated_at;

  static constexpr const char* record_name = "PriceListItem";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &PriceListItem::id),
                      field("service_type_id", &PriceListItem::service_type_id),
                      field("service_type_name", &PriceListItem::service_type_name),
                      field("billing_category", &PriceListItem::billing_category),
                      field("rate_per_minute", &PriceListItem::rate_per_minute),
                      field("flat_rate_per_visit", &PriceListItem::flat_rate_per_visit),
                      field("valid_from", &PriceListItem::valid_from),
                      field("valid_until", &PriceListItem::valid_until),
                      field("notes", &PriceListItem::notes),
                      field("created_at", &PriceListItem::created_at),
                      field("updated_at", &PriceListItem::updated_at)};
  }
};

}  // namespace models::service_catalog
