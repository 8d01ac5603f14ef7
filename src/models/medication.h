#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::medication {

// One medicine of a patient's plan.
struct Medication {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string name;
  std::string dosage;
  std::string timing;                               // free text, mostly a pattern such as "1-0-1"
  std::optional<base::dates::Time> scheduled_time;  // decides when it is announced, where there is one
  std::optional<std::string> strength;
  std::optional<std::string> route;
  std::optional<std::string> frequency;
  std::optional<std::string> prescriber;
  std::optional<base::dates::DateTime> start_date;  // of both only the day counts
  std::optional<base::dates::DateTime> end_date;
  std::string notes;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  // How a medicine reads, wherever it is shown. Whatever is filled decides about a dose, so nothing is left out.

  // "Ramipril · 5 mg"
  std::string name_and_strength() const;
  // "oral · 1x täglich"
  std::string route_and_frequency() const;
  // "Ramipril · 5 mg · Dosierung: 1/2 Tablette · oral · 1x täglich"
  std::string structured_summary() const;
  // When it is taken: "08:30 · nur montags", either alone, or a dash.
  std::string timing_display() const;
  // "  [bis 31.01.2024]  [nicht aktiv]", as far as they are true on that day.
  std::string validity_marks(base::dates::Date day) const;

  // The first and the last day belong to it.
  bool valid_on(base::dates::Date day) const;

  bool operator==(const Medication&) const = default;

  static constexpr const char* record_name = "Medication";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Medication::id),
                      field("patient_id", &Medication::patient_id),
                      field("name", &Medication::name),
                      field("dosage", &Medication::dosage),
                      field("timing", &Medication::timing),
                      field("scheduled_time", &Medication::scheduled_time),
                      field("strength", &Medication::strength),
                      field("route", &Medication::route),
                      field("frequency", &Medication::frequency),
                      field("prescriber", &Medication::prescriber),
                      field("start_date", &Medication::start_date),
                      field("end_date", &Medication::end_date),
                      field("notes", &Medication::notes),
                      field("created_at", &Medication::created_at),
                      field("updated_at", &Medication::updated_at)};
  }
};

}  // namespace models::medication
