#include "models/invoice.h"

#include <fmt/format.h>

namespace models::invoice {

std::string Invoice::format_invoice_number(std::int64_t sequence, int year, unsigned month) {
  return fmt::format("INV-{:04}-{:02}-{:04}", year, month, sequence);
}

std::string Invoice::shown_number() const {
  return invoice_number.empty() ? fmt::format("INV-{:05}", id) : invoice_number;
}

base::dates::Date Invoice::created_on() const { return base::dates::day_of(created_at); }

base::dates::Date Invoice::last_day() const {
  const bool whole_months =
      period_start != period_end && period_start.day() == date::day(1) && period_end.day() == date::day(1);
  return whole_months ? base::dates::days_after(period_end, -1) : period_end;
}

double Invoice::sum_of_items() const {
  double sum = 0;
  for (const InvoiceItem& item : items) sum += item.amount;
  return sum;
}

const char* Invoice::reason_for(double difference) const {
  // Rounding the total takes away half a cent at most.
  const bool capped = difference < 0 && sum_of_items() - total_amount > 0.0051;
  return capped ? "Kürzung auf den Höchstbetrag" : "Rundungsdifferenz";
}

}  // namespace models::invoice
