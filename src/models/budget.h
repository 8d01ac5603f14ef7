#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/enums.h"
#include "base/record.h"

// What may be spent on a patient, and what has been. Amounts are euros.
namespace models::budget {

enum class BudgetStatus { Healthy, Warning, Critical, Exhausted };

constexpr auto table_of(BudgetStatus) {
  using enum BudgetStatus;
  using Row = base::enums::Row<BudgetStatus>;
  return std::array{Row{Healthy, "healthy", "Healthy", "Gesund"}, Row{Warning, "warning", "Warning", "Warnung"},
                    Row{Critical, "critical", "Critical", "Kritisch"},
                    Row{Exhausted, "exhausted", "Exhausted", "Erschöpft"}};
}

// Reports and the patient's record put one of them more mildly than the budget page.
constexpr const char* verdict_on(BudgetStatus status) {
  return status == BudgetStatus::Warning ? "Achtung" : base::enums::row_of(status).label;
}

// Cents are no binary fractions: amounts that make up the limit on paper may add up to a hair less.
inline constexpr double share_tolerance = 1e-12;
// It changes at 70, 90 and 100 % used.
BudgetStatus status_at(double used_share);

// A patient's account for one billing category and one period, both of its ends included.
struct Budget {
  std::int64_t id = 0;  // always: its table has none
  std::int64_t patient_id = 0;
  std::string patient_name;
  std::string billing_category;
  base::dates::Date period_start;
  base::dates::Date period_end;
  double limit_amount = 0;
  double used_amount = 0;
  double balance = 0;
  BudgetStatus status = BudgetStatus::Healthy;  // worked out when it is read
  base::dates::DateTime last_updated;

  bool operator==(const Budget&) const = default;

  // 1 is all of it. Without a limit it is 0, however much is used.
  double used_share() const { return limit_amount > 0 ? used_amount / limit_amount : 0; }
  double usage_percent() const;           // 200 at most
  std::string formatted_usage() const;    // "750.00 € / 1000.00 €"
  std::string formatted_percent() const;  // "75.0 %"

  static constexpr const char* record_name = "Budget";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &Budget::id),
                      field("patient_id", &Budget::patient_id),
                      field("patient_name", &Budget::patient_name),
                      field("billing_category", &Budget::billing_category),
                      field("period_start", &Budget::period_start),
                      field("period_end", &Budget::period_end),
                      field("limit_amount", &Budget::limit_amount),
                      field("used_amount", &Budget::used_amount),
                      field("balance", &Budget::balance),
                      field("status", &Budget::status),
                      field("last_updated", &Budget::last_updated)};
  }
};

// A limit as somebody set it.
struct BudgetLimit {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string billing_category;
  base::dates::Date period_start;
  base::dates::Date period_end;
  double limit_amount = 0;
  std::string notes;
  base::dates::DateTime created_at;
  base::dates::DateTime updated_at;

  static constexpr const char* record_name = "BudgetLimit";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &BudgetLimit::id),
                      field("patient_id", &BudgetLimit::patient_id),
                      field("billing_category", &BudgetLimit::billing_category),
                      field("period_start", &BudgetLimit::period_start),
                      field("period_end", &BudgetLimit::period_end),
                      field("limit_amount", &BudgetLimit::limit_amount),
                      field("notes", &BudgetLimit::notes),
                      field("created_at", &BudgetLimit::created_at),
                      field("updated_at", &BudgetLimit::updated_at)};
  }
};

// One row of the ledger.
struct BudgetTransaction {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string patient_name;
  std::string billing_category;
  double amount_change = 0;   // of what is left: a debit is negative
  double balance_before = 0;  // invoices write the amount used into these two
  double balance_after = 0;
  std::string reason;
  std::string reference_type;
  std::optional<std::int64_t> reference_id;
  base::dates::DateTime timestamp;

  static constexpr const char* record_name = "BudgetTransaction";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &BudgetTransaction::id),
                      field("patient_id", &BudgetTransaction::patient_id),
                      field("patient_name", &BudgetTransaction::patient_name),
                      field("billing_category", &BudgetTransaction::billing_category),
                      field("amount_change", &BudgetTransaction::amount_change),
                      field("balance_before", &BudgetTransaction::balance_before),
                      field("balance_after", &BudgetTransaction::balance_after),
                      field("reason", &BudgetTransaction::reason),
                      field("reference_type", &BudgetTransaction::reference_type),
                      field("reference_id", &BudgetTransaction::reference_id),
                      field("timestamp", &BudgetTransaction::timestamp)};
  }
};

// Says that a budget is running out, until somebody acknowledges it.
struct BudgetAlert {
  std::int64_t id = 0;
  std::int64_t patient_id = 0;
  std::string patient_name;
  std::string billing_category;
  std::string alert_type;  // "warning_70", "critical_90" or "exhausted_100"
  double usage_percent = 0;
  std::string message;
  bool acknowledged = false;
  base::dates::DateTime created_at;

  bool operator==(const BudgetAlert&) const = default;

  static constexpr const char* record_name = "BudgetAlert";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &BudgetAlert::id),
                      field("patient_id", &BudgetAlert::patient_id),
                      field("patient_name", &BudgetAlert::patient_name),
                      field("billing_category", &BudgetAlert::billing_category),
                      field("alert_type", &BudgetAlert::alert_type),
                      field("usage_percent", &BudgetAlert::usage_percent),
                      field("message", &BudgetAlert::message),
                      field("acknowledged", &BudgetAlert::acknowledged),
                      field("created_at", &BudgetAlert::created_at)};
  }
};

// Where a budget will stand at the end of its period if invoices keep coming as they lately did.
struct BudgetProjection {
  std::int64_t patient_id = 0;
  std::string billing_category;
  double monthly_average = 0;
  double projected_usage = 0;
  double projected_balance = 0;
  bool will_exceed = false;
  std::optional<std::int64_t> days_until_exhausted;  // absent when nothing is spent or nothing is left
};

}  // namespace models::budget
