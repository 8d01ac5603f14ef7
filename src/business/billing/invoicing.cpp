#include "business/billing/invoicing.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include <fmt/format.h>

#include "business/billing/leistungskomplexe.h"
#include "business/billing/plausibility.h"
#include "business/billing/sgb_xi_rates.h"
#include "business/billing/verhinderungspflege.h"
#include "models/person.h"

namespace business::invoicing {
namespace {

using base::prefixed;
using base::Result;
using base::take;
using models::billing_category::BillingCategory;
using models::billing_category::from_str;
using models::care_service::CareService;
using models::invoice::Invoice;
using models::invoice::InvoiceStatus;
using models::patient::Patient;
using plausibility::PlausibilityEngine;
using Services = std::vector<CareService>;

constexpr char database_error[] = "Datenbankfehler: ";

template <class Wanted>
Services those_of(const Services& services, Wanted wanted) {
  Services chosen;
  std::ranges::copy_if(services, std::back_inserter(chosen), wanted);
  return chosen;
}

// Only as the program writes it: a spelling that `from_str` forgives would find none of its services.
bool is_known(const std::string& category) {
  return category == as_str(from_str(category)) || category == models::billing_category::respite_and_short_term;
}

bool is_billable_as(const CareService& service, const std::string& category) {
  switch (from_str(category)) {
    case BillingCategory::Privat:
      return service.billing_category == category || service.billing_category == "private";
    case BillingCategory::SgbV:
    case BillingCategory::SgbXi:
      return service.billing_category == category;
    default:
      return service.billing_category == category &&
             verhinderungspflege::assert_billable(service.service_date, base::dates::today());
  }
}

std::vector<std::string> plausibility_hints(const Patient& patient, const Services& services, Period period) {
  std::vector<std::string> hints;
  if (const auto error = PlausibilityEngine::check_patient_billing(patient)) hints.push_back(error->to_message());
  std::set<std::int64_t> of_period;
  for (const CareService& service : services)
    if (period.contains(service.service_date)) of_period.insert(service.id);
  for (const auto& warning : PlausibilityEngine::check_services(services))
    if (of_period.contains(warning.care_service_id)) hints.push_back(warning.to_message());
  return hints;
}

// Each broken rule once, on however many days it was broken.
void add_lk_hints(const pricing::Pricing& pricing, const Services& billed, std::vector<std::string>& hints) {
  std::map<base::dates::Date, std::vector<std::string_view>> days;
  for (const CareService& service : billed)
    if (const auto* lk = pricing.lk_for_service(service.service_type)) days[service.service_date].push_back(lk->code);
  std::set<std::string_view> told;
  for (const auto& [day, codes] : days)
    for (const auto& finding : leistungskomplexe::check_visit(codes))
      if (told.insert(finding.rule).second) hints.push_back(fmt::format("Leistungskomplexe: {}", finding.message));
}

// A new price begins on the day it is entered unless somebody says otherwise, and so misses the month that is billed.
void add_price_hints(const pricing::Pricing& pricing, const Invoice& invoice, std::vector<std::string>& hints) {
  std::set<std::string_view> told;
  for (const auto& item : invoice.items)
    if (pricing.falls_between_prices(item) && told.insert(item.service_type).second)
      hints.push_back(fmt::format("Preisliste: Für '{}' gilt am {} kein Preis. {} berechnet ersatzweise {:.2f} €/Min.",
                                  item.service_type, base::dates::shown(item.service_date), invoice.invoice_number,
                                  item.rate_per_minute));
}

Invoice draft(const Patient& patient, Period period, const std::string& category,
              std::vector<models::invoice::InvoiceItem> items) {
  const BillingCategory kind = from_str(category);
  double total = 0;
  for (const auto& item : items) total += item.amount;
  const double cap = sgb_xi_rates::get_sgb_xi_monthly_amount(plausibility::care_level_of(patient),
                                                             static_cast<int>(period.start.year()));
  const auto now = base::dates::now();
  return {.patient_id = patient.id,
          .patient_name = models::person::full_name(patient),
          .patient_insurance = kind == BillingCategory::Privat ? category : patient.insurance_name,
          .category = category,
          .period_start = period.start,
          .period_end = period.end,
          .total_amount = kind == BillingCategory::SgbXi && cap > 0 ? std::min(total, cap) : total,
          .item_count = static_cast<std::int32_t>(items.size()),
          .created_at = now,
          .updated_at = now,
          .items = std::move(items)};
}

std::string refusal(InvoiceStatus from, InvoiceStatus to) {
  std::vector<std::string> allowed;
  for (const auto& status : base::enums::all<InvoiceStatus>)
    if (can_transition_to(from, status.value)) allowed.push_back(fmt::format("\"{}\"", status.code));
  return fmt::format("Ungültiger Statuswechsel: '{}' → '{}'. Erlaubt: [{}]", as_str(from), as_str(to),
                     fmt::join(allowed, ", "));
}

}  // namespace

std::string nothing_to_bill(const std::string& category) {
  return fmt::format("Keine Leistungen der Kategorie '{}' im ausgewählten Zeitraum.", category);
}

Result<Invoicing> Invoicing::open() {
  return db::attempt([] { return Invoicing(take(db::invoice_db::InvoiceDb::open(), database_error)); });
}

Result<Generated> Invoicing::generate_and_persist(const Patient& patient, const Services& services, Period period,
                                                  const std::string& category) {
  if (!is_known(category)) return base::fail("Unbekannte Abrechnungskategorie: " + category);
  const Services own = those_of(services, [&](const auto& service) { return service.patient_id == patient.id; });
  const Services billed = those_of(own, [&](const auto& service) {
    return period.contains(service.service_date) && is_billable_as(service, category);
  });
  if (billed.empty()) return base::fail(nothing_to_bill(category));
  if (!pricing_) return tl::unexpected(pricing_.error());

  std::vector<std::string> hints = plausibility_hints(patient, own, period);
  if (from_str(category) == BillingCategory::SgbXi) add_lk_hints(*pricing_, billed, hints);

  return db::attempt([&] {
    const Invoice made = draft(patient, period, category, take(pricing_->build_invoice_items(billed, category)));
    const std::int64_t id = take(invoices_.insert(made), "Fehler beim Speichern: ");
    auto stored = take(invoices_.get_with_items(id), "Fehler beim Laden: ");
    if (!stored) throw base::Failure({"Gespeicherte Rechnung nicht gefunden"});
    audit("invoice_created", id, {},
          fmt::format("Rechnung {} für Patient {} ({:.2f} €)", stored->invoice_number, stored->patient_name,
                      stored->total_amount));
    add_price_hints(*pricing_, *stored, hints);
    return Generated{std::move(*stored), std::move(hints)};
  });
}

Result<StatusChange> Invoicing::update_invoice_status(std::int64_t id, InvoiceStatus status) {
  return db::attempt([&] {
    std::optional<Invoice> before;
    // Where another program was quicker, the move is judged again from where the invoice stands now.
    do {
      before = take(invoices_.get_by_id(id), database_error);
      if (!before) throw base::Failure({fmt::format("Rechnung #{} nicht gefunden", id)});
      if (!can_transition_to(before->status, status)) throw base::Failure({refusal(before->status, status)});
    } while (!take(invoices_.set_status(id, before->status, status), "Fehler beim Statusupdate: "));
    audit("invoice_status_change", id, as_str(before->status), as_str(status));

    const bool paid = status == InvoiceStatus::Bezahlt;
    if (!paid && before->status != InvoiceStatus::Bezahlt) return StatusChange{};
    const auto booked =
        paid ? invoices_.finalize_budget_deduction(*before) : invoices_.cancel_budget_deduction(*before);
    if (booked) return StatusChange{};
    audit(paid ? "budget_deduction_failed" : "budget_reversal_failed", id, {}, booked.error().text);
    return StatusChange{booked.error().text};
  });
}

Result<StatusChange> Invoicing::mark_sent(std::int64_t id) {
  const auto invoice = prefixed(database_error, invoices_.get_by_id(id));
  if (!invoice) return tl::unexpected(invoice.error());
  if (*invoice && (*invoice)->status == InvoiceStatus::Geplant)
    if (auto created = update_invoice_status(id, InvoiceStatus::Erstellt); !created) return created;
  return update_invoice_status(id, InvoiceStatus::Gesendet);
}

Result<> Invoicing::begin_run() {
  if (!pricing_) return tl::unexpected(pricing_.error());
  invoices_.defer_sync();
  if (audit_log_) audit_log_->defer_sync();
  return {};
}

// Like `db::log_audit`, on a connection that lasts for the run.
void Invoicing::audit(const char* action, std::int64_t id, const std::optional<std::string>& before,
                      const std::string& after) {
  if (audit_log_) static_cast<void>(audit_log_->log_with(action, "invoice", id, "system", before, after));
}

}  // namespace business::invoicing
