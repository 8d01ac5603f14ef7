#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/dates.h"
#include "base/enums.h"
#include "base/record.h"

namespace models::invoice {

// In the order in which an invoice passes them.
enum class InvoiceStatus { Geplant, Erstellt, Gesendet, Bezahlt, Storniert };

constexpr auto table_of(InvoiceStatus) {
  using enum InvoiceStatus;
  using Row = base::enums::Row<InvoiceStatus>;
  return std::array{Row{Geplant, "geplant", "Geplant"}, Row{Erstellt, "erstellt", "Erstellt"},
                    Row{Gesendet, "gesendet", "Gesendet"}, Row{Bezahlt, "bezahlt", "Bezahlt"},
                    Row{Storniert, "storniert", "Storniert"}};
}
constexpr InvoiceStatus fallback_of(InvoiceStatus) { return InvoiceStatus::Geplant; }

// As it is stored and shown.
constexpr const char* as_str(InvoiceStatus status) { return base::enums::row_of(status).code; }

// One step on, or out: an invoice can be cancelled at any time, and that is final.
constexpr bool can_transition_to(InvoiceStatus from, InvoiceStatus to) {
  return from != InvoiceStatus::Storniert &&
         (to == InvoiceStatus::Storniert || static_cast<int>(to) == static_cast<int>(from) + 1);
}

// Whether an invoice, or its summary, counts in sums, reports and the books.
inline constexpr auto stands = [](const auto& invoice) { return invoice.status != InvoiceStatus::Storniert; };

// One priced service. Amounts are euros.
struct InvoiceItem {
  std::int64_t id = 0;
  std::int64_t invoice_id = 0;
  std::int64_t care_service_id = 0;
  std::string service_type;
  base::dates::Date service_date;
  std::int32_t duration_minutes = 0;
  std::string billing_category;  // the invoice's, not the service's
  double rate_per_minute = 0;    // per point, for a Leistungskomplex
  double amount = 0;
  std::optional<std::int64_t> service_type_id;  // these two where the price came from the catalogue
  std::optional<std::int64_t> catalog_price_id;

  static constexpr const char* record_name = "InvoiceItem";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &InvoiceItem::id),
                      field("invoice_id", &InvoiceItem::invoice_id),
                      field("care_service_id", &InvoiceItem::care_service_id),
                      field("service_type", &InvoiceItem::service_type),
                      field("service_date", &InvoiceItem::service_date),
                      field("duration_minutes", &InvoiceItem::duration_minutes),
                      field("billing_category", &InvoiceItem::billing_category),
                      field("rate_per_minute", &InvoiceItem::rate_per_minute),
                      field("amount", &InvoiceItem::amount),
                      field("service_type_id", &InvoiceItem::service_type_id),
                      field("catalog_price_id", &InvoiceItem::catalog_price_id)};
  }
};

// What is asked for one patient, one billing category and one period.
struct Invoice {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string patient_name;
  std::string patient_insurance;
  std::string invoice_number;  // empty until it is stored
  std::string category;
  InvoiceStatus status = InvoiceStatus::Geplant;
  base::dates::Date period_start;
  base::dates::Date period_end;  // of a billed month: the first of the next, see `last_day`
  double total_amount = 0;       // less than the lines add up to where the law caps it
  std::int32_t item_count = 0;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;
  std::vector<InvoiceItem> items;  // only where they were asked for, and never exported

  // "INV-2025-03-0042"
  static std::string format_invoice_number(std::int64_t sequence, int year, unsigned month);
  // On documents, one from before there were numbers goes by its id: "INV-00042".
  std::string shown_number() const;
  base::dates::Date created_on() const;
  // The last day that it bills, for whatever is shown, compared or printed.
  base::dates::Date last_day() const;
  double sum_of_items() const;
  // Why it asks for another sum than its lines, by so much once both are rounded.
  const char* reason_for(double difference) const;

  static constexpr const char* record_name = "Invoice";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Invoice::id),
                      field("patient_id", &Invoice::patient_id),
                      field("patient_name", &Invoice::patient_name),
                      field("patient_insurance", &Invoice::patient_insurance),
                      field("invoice_number", &Invoice::invoice_number),
                      field("category", &Invoice::category),
                      field("status", &Invoice::status),
                      field("period_start", &Invoice::period_start),
                      field("period_end", &Invoice::period_end),
                      field("total_amount", &Invoice::total_amount),
                      field("item_count", &Invoice::item_count),
                      field("created_at", &Invoice::created_at),
                      field("updated_at", &Invoice::updated_at)};
  }
};

// By what people know an invoice.
struct InvoiceName {
  std::int64_t id = 0;
  std::string invoice_number;
  std::string patient_name;
  std::string patient_insurance;

  static constexpr const char* record_name = "InvoiceName";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &InvoiceName::id), field("invoice_number", &InvoiceName::invoice_number),
                      field("patient_name", &InvoiceName::patient_name),
                      field("patient_insurance", &InvoiceName::patient_insurance)};
  }
};

// What a list shows of an invoice.
struct InvoiceSummary {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string invoice_number;
  std::string patient_name;
  double total_amount = 0;
  InvoiceStatus status = InvoiceStatus::Geplant;

  bool operator==(const InvoiceSummary&) const = default;

  static constexpr const char* record_name = "InvoiceSummary";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &InvoiceSummary::id),
                      field("patient_id", &InvoiceSummary::patient_id),
                      field("invoice_number", &InvoiceSummary::invoice_number),
                      field("patient_name", &InvoiceSummary::patient_name),
                      field("total_amount", &InvoiceSummary::total_amount),
                      field("status", &InvoiceSummary::status)};
  }
};

}  // namespace models::invoice
