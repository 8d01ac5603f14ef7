#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/record.h"

namespace models::visit {

// Somebody's word that a visit took place, with the names as they were at that moment.
struct VisitConfirmation {
  std::int64_t id = 0;
  std::optional<std::int64_t> deployment_id;
  std::int64_t patient_id = 0;
  std::string patient_name;
  std::optional<std::int64_t> staff_id;
  std::string staff_name;
  std::string visit_date;
  std::string start_time;
  std::string end_time;
  std::string confirmed_by;
  std::string notes;
  std::string created_at;

  bool operator==(const VisitConfirmation&) const = default;

  static constexpr const char* record_name = "VisitConfirmation";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &VisitConfirmation::id),
                      field("deployment_id", &VisitConfirmation::deployment_id),
                      field("patient_id", &VisitConfirmation::patient_id),
                      field("patient_name", &VisitConfirmation::patient_name),
                      field("staff_id", &VisitConfirmation::staff_id),
                      field("staff_name", &VisitConfirmation::staff_name),
                      field("visit_date", &VisitConfirmation::visit_date),
                      field("start_time", &VisitConfirmation::start_time),
                      field("end_time", &VisitConfirmation::end_time),
                      field("confirmed_by", &VisitConfirmation::confirmed_by),
                      field("notes", &VisitConfirmation::notes),
                      field("created_at", &VisitConfirmation::created_at)};
  }
};

}  // namespace models::visit
