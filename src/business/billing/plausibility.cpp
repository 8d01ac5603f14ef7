#include "business/billing/plausibility.h"

#include <algorithm>
#include <map>
#include <tuple>

#include <date/iso_week.h>
#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"

namespace business::plausibility {
namespace {

using models::care_service::CareService;
using Services = std::vector<CareService>;
using Warnings = std::vector<ServicePlausibilityWarning>;
using enum ServiceWarningType;

// What is known about a service type: whose business it is, and how many minutes it takes.
struct Norm {
  std::string_view service_type;
  bool treatment;  // SGB V, not SGB XI
  std::optional<int> least, most, most_a_week;
};

constexpr Norm norms[] = {{"Grundpflege", false, 5, 120, 1260},
                          {"Hauswirtschaftliche Leistungen", false, 15, 240, 1260},
                          {"Unterstützung im Alltag", false, 10, 180},
                          {"Behandlungspflege", true, 5, 90, 840},
                          {"Injektion", true},
                          {"Verbandwechsel", true},
                          {"Medikamentengabe", true}};

const Norm* norm_of(std::string_view service_type) {
  const Norm* found = std::ranges::find(norms, service_type, &Norm::service_type);
  return found == std::end(norms) ? nullptr : found;
}

// Every message begins with the service's type.
void warn(Warnings& warnings, ServiceWarningType type, const CareService& service, const std::string& finding) {
  warnings.push_back({fmt::format("'{}' {}", service.service_type, finding), service.id, service.patient_id, type});
}

void find_duplicates(const Services& services, Warnings& warnings) {
  const auto key = [](const CareService& service) {
    return std::tuple(service.patient_id, service.service_date, std::string_view(service.service_type));
  };
  std::map<decltype(key(services[0])), std::vector<const CareService*>> alike;
  for (const CareService& service : services) alike[key(service)].push_back(&service);
  for (const CareService& first : services) {
    for (const CareService* later : alike[key(first)]) {
      if (later <= &first) continue;
      warn(warnings, Duplicate, *later,
           fmt::format("am {} für Patient {} bereits erfasst (ID {})", base::dates::format(first.service_date),
                       first.patient_id, first.id));
      warnings.back().earlier_service_id = first.id;
    }
  }
}

void find_category_conflicts(const Services& services, Warnings& warnings) {
  for (const CareService& service : services)
    if (const auto conflict = category_conflict(service.service_type, service.billing_category); !conflict.empty())
      warn(warnings, SgbConflict, service, conflict);
}

std::string week_of(const CareService& service) {
  const iso_week::year_weeknum_weekday day{date::sys_days(service.service_date)};
  return fmt::format("{:04}-W{:02}", static_cast<int>(day.year()), static_cast<unsigned>(day.weeknum()));
}

void find_full_weeks(const Services& services, Warnings& warnings) {
  std::map<std::tuple<std::int64_t, std::string_view, std::string>, std::int64_t> minutes;
  const auto minutes_of_week = [&](const CareService& service) -> std::int64_t& {
    return minutes[{service.patient_id, service.service_type, week_of(service)}];
  };
  for (const CareService& service : services) minutes_of_week(service) += service.duration_minutes;
  for (const CareService& service : services) {
    const Norm* norm = norm_of(service.service_type);
    if (!norm || !norm->most_a_week || minutes_of_week(service) <= *norm->most_a_week) continue;
    warn(warnings, WeeklyLimit, service,
         fmt::format("in Woche {}: {} Min (Limit: {} Min)", week_of(service), minutes_of_week(service),
                     *norm->most_a_week));
  }
}

void find_odd_durations(const Services& services, Warnings& warnings) {
  for (const CareService& service : services) {
    const Norm* norm = norm_of(service.service_type);
    const int minutes = service.duration_minutes;
    if (norm && norm->least && minutes < *norm->least)
      warn(warnings, Duration, service, fmt::format("Dauer {} Min unter Minimum von {} Min", minutes, *norm->least));
    if (norm && norm->most && minutes > *norm->most)
      warn(warnings, Duration, service, fmt::format("Dauer {} Min über Maximum von {} Min", minutes, *norm->most));
  }
}

void find_missing_staff(const Services& services, Warnings& warnings) {
  for (const CareService& service : services) {
    const std::string_view name = base::text::trim(service.performed_by);
    if (service.staff_id.value_or(0) != 0 || (!name.empty() && name != "Unassigned")) continue;
    warn(warnings, Qualification, service,
         fmt::format("am {} hat keinen zugewiesenen Mitarbeiter", base::dates::format(service.service_date)));
  }
}

}  // namespace

std::string PatientPlausibilityError::to_message() const {
  static constexpr const char* labels[] = {"Ungültige Abrechnungskombination", "Fehlende Genehmigung",
                                           "Pflegegrad fehlt"};
  return fmt::format("{}: {}", labels[static_cast<int>(kind)], text);
}

std::string ServicePlausibilityWarning::to_message() const {
  static constexpr const char* labels[] = {"Doppelleistung", "SGB-Konflikt", "Wochenlimit", "Dauer", "Qualifikation"};
  return fmt::format("[{}] {}", labels[static_cast<int>(warning_type)], message);
}

std::string category_conflict(std::string_view service_type, std::string_view category) {
  const Norm* norm = norm_of(service_type);
  if (norm && !norm->treatment && category == "SGB V")
    return "ist eine Pflegeleistung (SGB XI), wird aber als SGB V abgerechnet";
  if (norm && norm->treatment && category == "SGB XI")
    return "ist eine Behandlungspflege (SGB V), wird aber als SGB XI abgerechnet";
  return {};
}

std::uint8_t care_level_of(const models::patient::Patient& patient) {
  return base::numbers::parse<std::uint8_t>(patient.care_level).value_or(0);
}

std::optional<PatientPlausibilityError> PlausibilityEngine::check_patient_billing(
    const models::patient::Patient& patient) {
  using enum PatientPlausibilityError::Kind;
  if (patient.care_billing && patient.care_billing == patient.health_billing)
    return {{InvalidCombination, "Krankenkasse und Pflegekasse Abrechnungszentren dürfen nicht identisch sein."}};
  if (patient.care_level.empty() || patient.care_level == "0") {
    if (!patient.care_billing) return std::nullopt;
    return {{MissingApproval, "Pflegegrad muss angegeben sein, wenn eine Pflegekasse-Abrechnung erfolgt."}};
  }
  if (const int level = care_level_of(patient); level >= 1 && level <= 5) return std::nullopt;
  return {{MissingCareLevel, fmt::format("Ungültiger Pflegegrad '{}'. Erlaubt: 1-5.", patient.care_level)}};
}

Warnings PlausibilityEngine::check_services(const Services& services) {
  Warnings warnings;
  for (const auto rule :
       {find_duplicates, find_category_conflicts, find_full_weeks, find_odd_durations, find_missing_staff})
    rule(services, warnings);
  return warnings;
}

}  // namespace business::plausibility
