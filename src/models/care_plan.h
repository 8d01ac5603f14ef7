#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/dates.h"
#include "base/enums.h"
#include "models/sis.h"

// A patient's individual care plan: goals with their measures, and the reviews that the law asks for once a year.
namespace models::care_plan {

// The planning areas: the SIS topics in their order, and one for everything else.
enum class SisDimensionKey {
  Mobility,
  Nutrition,
  Medication,
  Bathing,
  ToiletUse,
  Dressing,
  Household,
  Communication,
  Psychological,
  Social,
  LivingEnvironment,
  Other
};
static_assert(static_cast<std::size_t>(SisDimensionKey::Other) == sis::topics.size());

constexpr auto table_of(SisDimensionKey) {
  std::array<base::enums::Row<SisDimensionKey>, sis::topics.size() + 1> rows{};
  for (std::size_t place = 0; const sis::Topic& topic : sis::topics) {
    rows[place] = {static_cast<SisDimensionKey>(place), topic.key, topic.key, topic.label};
    ++place;
  }
  rows.back() = {SisDimensionKey::Other, "other", "other", "Sonstiges"};
  return rows;
}
constexpr SisDimensionKey fallback_of(SisDimensionKey) { return SisDimensionKey::Other; }

enum class CarePlanEntryStatus { Offen, Abgeschlossen, Aufgegeben };

constexpr auto table_of(CarePlanEntryStatus) {
  struct Row {
    CarePlanEntryStatus value;
    const char *code, *name, *label, *symbol;
  };
  using enum CarePlanEntryStatus;
  return std::array{Row{Offen, "offen", "Offen", "Offen", "○"},
                    Row{Abgeschlossen, "abgeschlossen", "Abgeschlossen", "Abgeschlossen", "●"},
                    Row{Aufgegeben, "aufgegeben", "Aufgegeben", "Aufgegeben", "✕"}};
}
constexpr CarePlanEntryStatus fallback_of(CarePlanEntryStatus) { return CarePlanEntryStatus::Offen; }

struct CarePlan {
  std::int64_t patient_id = 0;
  base::dates::Date period_start;
  std::optional<base::dates::Date> last_review;
  bool patient_involved = false;
  std::string situation;

  // The plan of somebody who has none yet: it begins today.
  static CarePlan default_for_patient(std::int64_t patient_id);

  bool operator==(const CarePlan&) const = default;

  // Never reviewed, or 366 days ago or more. A day that is yet to come was mistyped, and counts as none.
  bool review_overdue(base::dates::Date today) const;
};

// A goal with its measures, one a line.
struct CarePlanEntry {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  SisDimensionKey dimension = SisDimensionKey::Mobility;
  std::string goal;
  std::string measures;
  std::optional<std::string> responsible_staff;
  std::optional<base::dates::Date> target_date;
  CarePlanEntryStatus status = CarePlanEntryStatus::Offen;
  std::string created_at;  // in UTC, as the database wrote it
  std::string updated_at;

  bool operator==(const CarePlanEntry&) const = default;

  // Still open after its target date.
  bool overdue(base::dates::Date today) const;
};

struct CarePlanReview {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  base::dates::Date review_date;
  std::string reviewed_by;
  std::string notes;

  bool operator==(const CarePlanReview&) const = default;
};

struct Area {
  const char* label;
  std::vector<CarePlanEntry> entries;
};

// The areas that have entries, in the order of the areas; the entries of one keep theirs.
std::vector<Area> by_area(const std::vector<CarePlanEntry>& entries);

struct PflegeberichtInput {
  CarePlan plan;
  std::vector<CarePlanEntry> entries;
  std::vector<CarePlanReview> reviews;
  std::optional<std::string> patient_name;
  std::optional<std::string> care_level;
  base::dates::Date today;

  bool operator==(const PflegeberichtInput&) const = default;
};

// The whole plan as a text to be signed, laid out for letters of one width.
std::string pflegebericht_text(const PflegeberichtInput& input);

}  // namespace models::care_plan
