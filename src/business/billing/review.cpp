#include "business/billing/review.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"
#include "business/billing/leistungskomplexe.h"
#include "business/billing/plausibility.h"
#include "models/person.h"

namespace business::review {
namespace {

using models::billing_category::as_str;
using models::billing_category::BillingCategory;
using models::care_service::CareService;
using plausibility::PlausibilityEngine;
using plausibility::ServiceWarningType;
using Billed = std::set<std::int64_t>;

// Texts in the order in which they first came, and how often each did.
class Lines {
 public:
  void add_apart(const std::string& text) { lines_.emplace_back(text, 1); }
  void add(const std::string& text) {
    const auto same = std::ranges::find(lines_, text, &Line::first);
    if (same == lines_.end()) return add_apart(text);
    ++same->second;
  }
  std::vector<std::string> after(const std::string& name) const {
    std::vector<std::string> texts;
    for (const auto& [text, number] : lines_)
      texts.push_back(fmt::format("{}: {}{}", name, text, number > 1 ? fmt::format(" ({}×)", number) : ""));
    return texts;
  }

 private:
  using Line = std::pair<std::string, int>;
  std::vector<Line> lines_;
};

// More of them than these are a habit, such as two visits a day, and no slip.
constexpr std::size_t most_days_with_lines = 3;

std::size_t add_service_findings(const std::vector<CareService>& services, const Billed& billed, Lines& lines) {
  auto warnings = PlausibilityEngine::check_services(services);
  std::erase_if(warnings, [&](const auto& warning) {
    return !billed.contains(warning.care_service_id) && !billed.contains(warning.earlier_service_id);
  });
  std::map<std::int64_t, const CareService*> by_id;
  for (const CareService& service : services) by_id[service.id] = &service;
  std::map<std::string, std::set<base::dates::Date>> repeated;
  for (const auto& warning : warnings)
    if (warning.warning_type == ServiceWarningType::Duplicate) {
      const CareService& service = *by_id.at(warning.care_service_id);
      repeated[service.service_type].insert(service.service_date);
    }

  std::size_t without_staff = 0;
  for (const auto& warning : warnings) {
    if (warning.warning_type == ServiceWarningType::Qualification) {
      ++without_staff;
    } else if (warning.warning_type != ServiceWarningType::Duplicate) {
      lines.add(warning.to_message());
    } else if (const std::string& type = by_id.at(warning.care_service_id)->service_type;
               repeated.contains(type) && repeated[type].size() <= most_days_with_lines) {
      lines.add_apart(warning.to_message());
    } else if (const auto many = repeated.extract(type)) {
      lines.add(fmt::format("[Doppelleistung] '{}' an {} Tagen mehrfach erfasst", type, many.mapped().size()));
    }
  }
  return without_staff;
}

// Each broken rule once, on however many days it was broken.
void add_lk_findings(const std::vector<CareService>& services, const Billed& billed, const pricing::Pricing& pricing,
                     Lines& lines) {
  struct Day {
    std::vector<std::string_view> codes, billed;
  };
  std::map<base::dates::Date, Day> days;
  for (const CareService& service : services) {
    const auto* lk = pricing.lk_for_service(service.service_type);
    if (!lk || service.billing_category != as_str(BillingCategory::SgbXi)) continue;
    Day& day = days[service.service_date];
    day.codes.push_back(lk->code);
    if (billed.contains(service.id)) day.billed.push_back(lk->code);
  }
  std::set<std::string_view> told;
  for (const auto& [date, day] : days)
    for (const auto& finding : leistungskomplexe::check_visit(day.codes))
      if (std::ranges::find_first_of(finding.codes, day.billed) != finding.codes.end() &&
          told.insert(finding.rule).second)
        lines.add(fmt::format("Leistungskomplexe: {}", finding.message));
}

}  // namespace

Findings review(const models::patient::Patient& patient, const std::vector<CareService>& services,
                const models::invoice::Invoice& invoice, const pricing::Pricing& pricing) {
  Billed billed;
  for (const auto& item : invoice.items) billed.insert(item.care_service_id);
  Lines lines;
  if (const double cut = base::numbers::whole_cents(invoice.sum_of_items() - invoice.total_amount); cut > 0)
    lines.add(fmt::format("Der Höchstbetrag kürzt {} um {:.2f} €.", invoice.invoice_number, cut));
  if (const auto error = PlausibilityEngine::check_patient_billing(patient)) lines.add(error->to_message());
  const std::size_t without_staff = add_service_findings(services, billed, lines);
  if (invoice.category == as_str(BillingCategory::SgbXi)) add_lk_findings(services, billed, pricing, lines);
  return {lines.after(models::person::full_name(patient)), without_staff};
}

}  // namespace business::review
