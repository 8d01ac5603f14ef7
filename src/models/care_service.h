#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::care_service {

// One service that was performed for a patient: what invoices are made of.
struct CareService {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  base::dates::Date service_date;
  std::string service_type;
  std::int32_t duration_minutes = 0;
  std::string performed_by;
  std::string description;
  std::string status;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;
  std::string billing_category;
  std::optional<std::string> note;
  std::optional<std::string> category;
  std::optional<std::string> unit;
  std::optional<std::int64_t> staff_id;

  static constexpr const char* record_name = "CareService";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &CareService::id),
                      field("patient_id", &CareService::patient_id),
                      field("service_date", &CareService::service_date),
                      field("service_type", &CareService::service_type),
                      field("duration_minutes", &CareService::duration_minutes),
                      field("performed_by", &CareService::performed_by),
                      field("description", &CareService::description),
                      field("status", &CareService::status),
                      field("created_at", &CareService::created_at),
                      field("updated_at", &CareService::updated_at),
                      field("billing_category", &CareService::billing_category),
                      field("note", &CareService::note),
                      field("category", &CareService::category),
                      field("unit", &CareService::unit),
                      field("staff_id", &CareService::staff_id)};
  }
};

}  // namespace models::care_service
