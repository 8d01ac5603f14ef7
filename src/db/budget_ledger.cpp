#include "db/budget_ledger.h"

#include <algorithm>
#include <cmath>

#include <fmt/format.h>

namespace db::budget_ledger {
namespace {

using models::invoice::Invoice;
using models::invoice::InvoiceItem;

// Amounts are binary fractions: what was debited and credited again leaves a rest of this size at most.
constexpr double nothing = 1e-7;

// The kinds of ledger rows that together say whether something is debited.
constexpr char of_invoice[] = "'invoice', 'invoice_cancel'";
constexpr char of_service[] = "'care_service', 'care_service_reversal', 'care_service_restore'";

// A change of what is left of a patient's yearly budget: a debit is negative.
struct Booking {
  std::int64_t patient_id;
  std::string category;
  int year;
  double change;
};

struct Used {
  double before, after;
};

// A budget that does not exist yet begins with a limit of 0.
Used adjust_used_amount(SQLite::Database& connection, const Booking& booking) {
  const base::dates::Date start = date::year(booking.year) / 1 / 1, end = date::year(booking.year) / 12 / 31;
  SQLite::Statement stored = query(
      connection,
      "SELECT total(used_amount) FROM budgets WHERE patient_id = ?1 AND billing_category = ?2 AND period_start = ?3",
      booking.patient_id, booking.category, start);
  stored.executeStep();
  const double before = value_at<double>(stored, 0), after = before - booking.change;
  const Used used{before, std::abs(after) < nothing ? 0 : after};
  execute(connection, R"(
      INSERT INTO budgets (patient_id, billing_category, period_start, period_end, used_amount, balance, last_updated)
      VALUES (?1, ?2, ?3, ?4, ?5, -?5, ?6)
      ON CONFLICT DO UPDATE SET used_amount = ?5, balance = limit_amount - ?5, last_updated = ?6)",
          booking.patient_id, booking.category, start, end, used.after, base::dates::now());
  return used;
}

// Moves the budget and says so in the ledger, whose "balances" are the amounts used.
void log_transaction(SQLite::Database& connection, const Booking& booking, const char* reason,
                     const char* reference_type, std::int64_t reference_id) {
  const Used used = adjust_used_amount(connection, booking);
  execute(connection,
          "INSERT INTO budget_transactions (patient_id, billing_category, amount_change, balance_before, "
          "balance_after, reason, reference_type, reference_id, timestamp) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)",
          booking.patient_id, booking.category, booking.change, used.before, used.after, reason, reference_type,
          reference_id, base::dates::now());
}

double ledger_net(SQLite::Database& connection, const char* reference_types, std::int64_t reference_id) {
  SQLite::Statement net = query(
      connection,
      fmt::format(
          "SELECT total(amount_change) FROM budget_transactions WHERE reference_type IN ({}) AND reference_id = ?1",
          reference_types),
      reference_id);
  net.executeStep();
  return value_at<double>(net, 0);
}

std::vector<Booking> bookings(SQLite::Statement rows) {
  std::vector<Booking> found;
  while (rows.executeStep())
    found.push_back({value_at<std::int64_t>(rows, 0), value_at<std::string>(rows, 1), value_at<int>(rows, 2),
                     value_at<double>(rows, 3)});
  return found;
}

// A service's ledger rows of one kind, the latest last, each in the year in which it was written.
std::vector<Booking> service_rows(SQLite::Database& connection, const char* reference_type, std::int64_t service_id) {
  return bookings(query(connection,
                        "SELECT patient_id, billing_category, CAST(substr(timestamp, 1, 4) AS INTEGER), amount_change "
                        "FROM budget_transactions WHERE reference_type = ?1 AND reference_id = ?2 "
                        "AND (reference_type <> 'care_service' OR amount_change < 0) ORDER BY id",
                        reference_type, service_id));
}

void take_back_provisional_debit(SQLite::Database& connection, std::int64_t service_id) {
  const double net = ledger_net(connection, of_service, service_id);
  if (net > -nothing) return;
  const auto debits = service_rows(connection, "care_service", service_id);
  if (debits.empty()) return;
  const Booking& latest = debits.back();
  log_transaction(connection, {latest.patient_id, latest.category, latest.year, -net},
                  "Rechnung finalisiert – vorläufiger Leistungsabzug aufgehoben", "care_service_reversal", service_id);
}

void restore_provisional_debit(SQLite::Database& connection, std::int64_t service_id) {
  const auto reversals = service_rows(connection, "care_service_reversal", service_id);
  if (reversals.empty() || std::abs(ledger_net(connection, of_service, service_id)) >= nothing) return;
  const auto debits = service_rows(connection, "care_service", service_id);
  if (debits.empty() || service_rows(connection, "care_service_restore", service_id).size() >= reversals.size()) return;
  const Booking& latest = reversals.back();
  log_transaction(connection, {latest.patient_id, latest.category, debits.back().year, -latest.change},
                  "Rechnung storniert – vorläufiger Leistungsabzug wiederhergestellt", "care_service_restore",
                  service_id);
}

int year_of(const Invoice& invoice) { return static_cast<int>(invoice.period_start.year()); }

}  // namespace

void debit(SQLite::Database& connection, const Invoice& invoice) {
  if (ledger_net(connection, of_invoice, invoice.id) < -nothing) return;
  std::vector<Booking> debits;
  const auto debit_of = [&](const std::string& category) -> Booking& {
    const auto same = std::ranges::find(debits, category, &Booking::category);
    return same != debits.end() ? *same : debits.emplace_back(invoice.patient_id, category, year_of(invoice), 0);
  };
  for (const InvoiceItem& item : invoice.items) {
    if (item.care_service_id > 0) take_back_provisional_debit(connection, item.care_service_id);
    debit_of(item.billing_category).change -= item.amount;
  }
  // Nobody pays what the cap took off the lines.
  if (const double cut = invoice.sum_of_items() - invoice.total_amount; std::abs(cut) >= nothing)
    debit_of(invoice.category).change += cut;
  for (const Booking& booking : debits)
    log_transaction(connection, booking, "Rechnung erstellt", "invoice", invoice.id);
}

void credit(SQLite::Database& connection, const Invoice& invoice) {
  // What is still outstanding, not every debit there ever was.
  const auto credits = bookings(
      query(connection,
            fmt::format("SELECT patient_id, billing_category, ?2, -total(amount_change) FROM budget_transactions "
                        "WHERE reference_type IN ({}) AND reference_id = ?1 GROUP BY 1, 2 ORDER BY min(id)",
                        of_invoice),
            invoice.id, year_of(invoice)));
  for (const Booking& booking : credits)
    if (std::abs(booking.change) >= nothing)
      log_transaction(connection, booking, "Rechnung storniert", "invoice_cancel", invoice.id);
  for (const InvoiceItem& item : invoice.items)
    if (item.care_service_id > 0) restore_provisional_debit(connection, item.care_service_id);
}

}  // namespace db::budget_ledger
