#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::deployment {

// The statuses that the program gives. A stored one may be any text, and counts as planned then.
inline constexpr char planned[] = "geplant";
inline constexpr char done[] = "erledigt";
inline constexpr char cancelled[] = "storniert";

// One planned visit of a staff member at a patient.
struct Deployment {
  std::int64_t id = 0;
  std::int64_t staff_id = 0;
  std::int64_t patient_id = 0;
  base::dates::Date service_date = date::year(1970) / 1 / 1;
  std::string start_time;  // "08:30"; imports may bring any text
  std::string end_time;
  std::string status = planned;
  std::string notes;
  std::int32_t travel_time_minutes = 0;
  std::int32_t break_time_minutes = 0;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  static constexpr const char* record_name = "Deployment";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Deployment::id),
                      field("staff_id", &Deployment::staff_id),
                      field("patient_id", &Deployment::patient_id),
                      field("service_date", &Deployment::service_date),
                      field("start_time", &Deployment::start_time),
                      field("end_time", &Deployment::end_time),
                      field("status", &Deployment::status),
                      field("notes", &Deployment::notes),
                      field("travel_time_minutes", &Deployment::travel_time_minutes),
                      field("break_time_minutes", &Deployment::break_time_minutes),
                      field("created_at", &Deployment::created_at),
                      field("updated_at", &Deployment::updated_at)};
  }
};

// A visit as the planning list shows it: with names, and with its day as stored, so that a damaged one can be mended.
struct DeploymentRow {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string patient_name;
  std::optional<std::int64_t> staff_id;
  std::string staff_name;
  std::string service_date;
  std::string start_time;
  std::string end_time;
  std::string notes;
  std::int32_t travel_time_minutes = 0;
  std::int32_t break_time_minutes = 0;
  std::string status;

  bool operator==(const DeploymentRow&) const = default;

  static constexpr const char* record_name = "DeploymentRow";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &DeploymentRow::id),
                      field("patient_id", &DeploymentRow::patient_id),
                      field("patient_name", &DeploymentRow::patient_name),
                      field("staff_id", &DeploymentRow::staff_id),
                      field("staff_name", &DeploymentRow::staff_name),
                      field("service_date", &DeploymentRow::service_date),
                      field("start_time", &DeploymentRow::start_time),
                      field("end_time", &DeploymentRow::end_time),
                      field("notes", &DeploymentRow::notes),
                      field("travel_time_minutes", &DeploymentRow::travel_time_minutes),
                      field("break_time_minutes", &DeploymentRow::break_time_minutes),
                      field("status", &DeploymentRow::status)};
  }
};

// How many visits, or confirmations, a day has.
struct DayCount {
  std::string day;
  std::int64_t count = 0;

  bool operator==(const DayCount&) const = default;

  static constexpr const char* record_name = "DayCount";
  static constexpr auto fields() {
    return std::tuple{base::field("day", &DayCount::day), base::field("count", &DayCount::count)};
  }
};

}  // namespace models::deployment
