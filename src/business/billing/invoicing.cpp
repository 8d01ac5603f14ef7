#include "business/billing/invoicing.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>

#include "business/billing/plausibility.h"
#include "business/billing/review.h"
#include "business/billing/sgb_xi_rates.h"
#include "business/billing/verhinderungspflege.h"
#include "db/care_service_db.h"
#include "models/payer.h"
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
using models::payer::pays_alone;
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

// The budgets within SGB XI must be claimed in time.
bool is_billable(const CareService& service, const std::string& category) {
  switch (from_str(category)) {
    case BillingCategory::Privat:
    case BillingCategory::SgbV:
    case BillingCategory::SgbXi:
      return true;
    default:
      return verhinderungspflege::assert_billable(service.service_date, base::dates::today()).has_value();
  }
}

bool is_insured(const Patient& patient) {
  return !base::text::trim(patient.insurance_name).empty() && !pays_alone(patient.insurance_name);
}

int year_of(const Invoice& invoice) { return static_cast<int>(invoice.period_start.year()); }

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

bool is_billed_as(const CareService& service, const std::string& category) {
  return service.billing_category == category || (category == as_str(BillingCategory::Privat) &&
                                                  service.billing_category == db::care_service_db::private_before);
}

std::optional<double> monthly_cap(const Patient& patient, const std::string& category, int year) {
  if (from_str(category) != BillingCategory::SgbXi) return std::nullopt;
  const double cap = sgb_xi_rates::get_sgb_xi_monthly_amount(plausibility::care_level_of(patient), year);
  return cap > 0 ? std::optional(cap) : std::nullopt;
}

Result<Invoicing> Invoicing::open() {
  return db::attempt([] { return Invoicing(take(db::invoice_db::InvoiceDb::open(), database_error)); });
}

Result<Generated> Invoicing::generate_and_persist(const Patient& patient, const Services& services, Period period,
                                                  const std::string& category) {
  return draft(patient, services, period, category).and_then([&](const Invoice& draft) -> Result<Generated> {
    return draft.items.empty() ? base::fail(nothing_to_bill(category)) : persist(patient, services, draft);
  });
}

Result<Invoice> Invoicing::draft(const Patient& patient, const Services& services, Period period,
                                 const std::string& category) {
  if (!is_known(category)) return base::fail("Unbekannte Abrechnungskategorie: " + category);
  const Services billed = those_of(services, [&](const CareService& service) {
    return service.patient_id == patient.id && period.contains(service.service_date) &&
           is_billed_as(service, category) && is_billable(service, category);
  });
  if (!pricing_) return tl::unexpected(pricing_.error());
  auto priced = pricing_->build_invoice_items(billed, category, is_insured(patient));
  return std::move(priced).map([&](std::vector<models::invoice::InvoiceItem> items) {
    const auto now = base::dates::now();
    return Invoice{
        .patient_id = patient.id,
        .patient_name = models::person::full_name(patient),
        .patient_insurance = from_str(category) == BillingCategory::Privat ? category : patient.insurance_name,
        .category = category,
        .period_start = period.start,
        .period_end = period.end,
        .created_at = now,
        .updated_at = now,
        .items = std::move(items)};
  });
}

Result<Generated> Invoicing::persist(const Patient& patient, const Services& services, const Invoice& draft) {
  return db::attempt([&]() -> Generated {
    const auto settled = take(invoices_.insert_unbilled(draft, monthly_cap(patient, draft.category, year_of(draft))),
                              "Fehler beim Speichern: ");
    if (settled.beyond_the_cap > 0)
      return {.hints = {fmt::format("{}: Der Höchstbetrag des Monats ist ausgeschöpft, {} Leistung(en) bleiben ohne "
                                    "Rechnung.",
                                    draft.patient_name, settled.beyond_the_cap)},
              .beyond_the_cap = true};
    if (settled.id == 0) return {};
    auto stored = take(invoices_.get_with_items(settled.id), "Fehler beim Laden: ");
    if (!stored) throw base::Failure({"Gespeicherte Rechnung nicht gefunden"});
    audit("invoice_created", stored->id, {},
          fmt::format("Rechnung {} für Patient {} ({:.2f} €)", stored->invoice_number, stored->patient_name,
                      stored->total_amount));
    const Services own = those_of(services, [&](const auto& service) { return service.patient_id == patient.id; });
    auto findings = review::review(patient, own, *stored, *pricing_);
    return {std::move(stored), std::move(findings.hints), findings.without_staff};
  });
}

Result<std::optional<std::string>> Invoicing::cap_doubt(const Patient& patient, const Invoice& draft) const {
  using Doubt = std::optional<std::string>;
  if (from_str(draft.category) != BillingCategory::SgbXi) return Doubt();
  // What an insurer pays has a cap, and what somebody pays alone has none.
  const auto cap = monthly_cap(patient, draft.category, year_of(draft));
  if (cap.has_value() != pays_alone(patient.insurance_name)) return Doubt();
  if (!cap && plausibility::care_level_of(patient) != 1)
    return Doubt(fmt::format("{}: Ohne Pflegegrad von 1 bis 5 gilt kein Höchstbetrag.", draft.patient_name));
  return invoices_.get_total_of_month(patient.id, draft.category, draft.period_start).map([&](double before) -> Doubt {
    const double total = before + draft.sum_of_items();
    if (cap && total - *cap >= 0.005)
      return fmt::format("{}: Der Pflegegrad kürzt die Rechnung auf {:.2f} €, obwohl der Patient selbst zahlt.",
                         draft.patient_name, std::max(0.0, *cap - before));
    const double relief = sgb_xi_rates::rates(year_of(draft)).relief_amount;
    if (!cap && total - relief >= 0.005)
      return fmt::format(
          "{}: Bei Pflegegrad 1 gilt kein Höchstbetrag. Die Rechnungen des Monats machen {:.2f} € aus, der "
          "Entlastungsbetrag {:.2f} €.",
          draft.patient_name, total, relief);
    return {};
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
