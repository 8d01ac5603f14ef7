#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/enums.h"
#include "base/record.h"

// The structured information collection (SIS): how much help a patient needs, topic by topic.
namespace models::sis {

enum class SISCareLevel { Independent, SupportNeeded, Dependent, NotApplicable };

constexpr auto table_of(SISCareLevel) {
  struct Row {
    SISCareLevel value;
    const char *code, *name, *label;
    const char* choice;  // as the form offers it
  };
  using enum SISCareLevel;
  return std::array{
      Row{Independent, "Independent", "Independent", "Selbstständig", "Selbstständig"},
      Row{SupportNeeded, "SupportNeeded", "SupportNeeded", "Benötigt Unterstützung", "Benötigt Unterstützung"},
      Row{Dependent, "Dependent", "Dependent", "Abhängig", "Abhängig"},
      Row{NotApplicable, "NotApplicable", "NotApplicable", "Nicht anwendbar", "N/A"}};
}

struct SISDimension {
  SISCareLevel level = SISCareLevel::Independent;
  std::string description;

  bool operator==(const SISDimension&) const = default;

  static constexpr const char* record_name = "SISDimension";
  static constexpr auto fields() {
    return std::tuple{base::field("level", &SISDimension::level),
                      base::field("description", &SISDimension::description)};
  }
};

// One assessment of one patient on one day. Its three timestamps are in UTC.
struct SISRecord {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  base::dates::Date assessment_date;
  SISDimension mobility, nutrition, medication, bathing, toilet_use, dressing, household, communication, psychological,
      social, living_environment;
  std::string care_needs_level;
  std::string care_plan;
  std::string notes;
  base::dates::DateTime recorded_at;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  bool operator==(const SISRecord&) const = default;

  static constexpr const char* record_name = "SISRecord";
  static constexpr auto fields();
};

struct Topic {
  const char* key;  // its column, its name in the export, and its code as an area of the care plan
  SISDimension SISRecord::*member;
  const char* label;
  // The form has words and an order of its own, and a heading where a group begins.
  const char* form_label;
  int form_place;
  const char* form_heading = nullptr;
};

inline constexpr std::array topics{
    Topic{"mobility", &SISRecord::mobility, "Mobilität", "Mobilität", 0, "Körperliche Dimensionen"},
    Topic{"nutrition", &SISRecord::nutrition, "Ernährung", "Ernährung", 1},
    Topic{"medication", &SISRecord::medication, "Medikamente", "Medikamentöse Therapie", 2},
    Topic{"bathing", &SISRecord::bathing, "Körperpflege", "Körperpflege/Baden", 3},
    Topic{"toilet_use", &SISRecord::toilet_use, "Toilettengang", "Toilettengang", 4},
    Topic{"dressing", &SISRecord::dressing, "An-/Auskleiden", "An-/Auskleiden", 5},
    Topic{"household", &SISRecord::household, "Haushalt", "Haushalt", 10},
    Topic{"communication", &SISRecord::communication, "Kommunikation", "Kommunikation", 6, "Psychosoziale Dimensionen"},
    Topic{"psychological", &SISRecord::psychological, "Psychisch", "Psychische Situation", 7},
    Topic{"social", &SISRecord::social, "Sozial", "Socio-Emotional", 8},
    Topic{"living_environment", &SISRecord::living_environment, "Wohnsituation", "Wohnsituation", 9, "Wohnsituation"}};

constexpr auto SISRecord::fields() {
  using base::field;
  return std::apply(
      [](const auto&... topic) {
        return std::tuple{field("id", &SISRecord::id),
                          field("patient_id", &SISRecord::patient_id),
                          field("assessment_date", &SISRecord::assessment_date),
                          field(topic.key, topic.member)...,
                          field("care_needs_level", &SISRecord::care_needs_level),
                          field("care_plan", &SISRecord::care_plan),
                          field("notes", &SISRecord::notes),
                          field("recorded_at", &SISRecord::recorded_at),
                          field("created_at", &SISRecord::created_at),
                          field("updated_at", &SISRecord::updated_at)};
      },
      topics);
}

}  // namespace models::sis
