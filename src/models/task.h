#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::task {

// A stored priority may be any text, and counts as normal then.
inline constexpr char high[] = "hoch";
inline constexpr char normal[] = "normal";
inline constexpr char low[] = "niedrig";

// Something to do, entered by hand or found by a reminder rule.
struct Task {
  std::int64_t id = 0;
  std::optional<std::int64_t> patient_id;
  std::string title;
  std::string description;
  std::optional<base::dates::Date> due_date;
  std::string priority = normal;
  std::string status = "offen";    // or "erledigt"
  std::string source = "manuell";  // or "erinnerung"
  std::string source_key;          // of a reminder: the rule and the record that it is about
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  static constexpr const char* record_name = "Task";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Task::id),
                      field("patient_id", &Task::patient_id),
                      field("title", &Task::title),
                      field("description", &Task::description),
                      field("due_date", &Task::due_date),
                      field("priority", &Task::priority),
                      field("status", &Task::status),
                      field("source", &Task::source),
                      field("source_key", &Task::source_key),
                      field("created_at", &Task::created_at),
                      field("updated_at", &Task::updated_at)};
  }
};

}  // namespace models::task
