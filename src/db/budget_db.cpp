#include "db/budget_db.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "db/budget_ledger.h"

namespace db::budget_db {
namespace {

using base::dates::DateTime;
using models::budget::BudgetStatus;

constexpr char schema[] = R"(
CREATE TABLE IF NOT EXISTS budgets (
    patient_id INTEGER NOT NULL,
    billing_category TEXT NOT NULL DEFAULT 'SGB XI',
    period_start TEXT NOT NULL,
    period_end TEXT NOT NULL,
    limit_amount REAL NOT NULL DEFAULT 0.0,
    used_amount REAL NOT NULL DEFAULT 0.0,
    balance REAL NOT NULL DEFAULT 0.0,
    last_updated TEXT NOT NULL,
    PRIMARY KEY (patient_id, billing_category, period_start)
);
CREATE TABLE IF NOT EXISTS budget_limits (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    billing_category TEXT NOT NULL,
    period_start TEXT NOT NULL,
    period_end TEXT NOT NULL,
    limit_amount REAL NOT NULL DEFAULT 0.0,
    notes TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    FOREIGN KEY(patient_id) REFERENCES patients(id)
);
CREATE TABLE IF NOT EXISTS budget_transactions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    billing_category TEXT NOT NULL,
    amount_change REAL NOT NULL,
    balance_before REAL NOT NULL,
    balance_after REAL NOT NULL,
    reason TEXT NOT NULL,
    reference_type TEXT NOT NULL DEFAULT 'adjustment',
    reference_id INTEGER,
    timestamp TEXT NOT NULL,
    FOREIGN KEY(patient_id) REFERENCES patients(id)
);
CREATE TABLE IF NOT EXISTS budget_alerts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    billing_category TEXT NOT NULL,
    alert_type TEXT NOT NULL,
    usage_percent REAL NOT NULL,
    message TEXT NOT NULL,
    acknowledged INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    FOREIGN KEY(patient_id) REFERENCES patients(id)
);
CREATE INDEX IF NOT EXISTS budget_limits_by_patient ON budget_limits (patient_id);
CREATE INDEX IF NOT EXISTS budget_transactions_by_patient ON budget_transactions (patient_id);
CREATE INDEX IF NOT EXISTS budget_transactions_by_reference ON budget_transactions (reference_id);)";

// A table's rows as `own`, each with its patient's name.
std::string with_names(const char* table, const char* rest) {
  return fmt::format(
      "SELECT own.*, ifnull(first_name || ' ' || last_name, 'Unbekannt') AS patient_name "
      "FROM {} own LEFT JOIN patients ON patients.id = own.patient_id {}",
      table, rest);
}

DateTime lenient_time(std::string_view text) {
  if (text.size() <= 10 || text[10] != 'T') return base::dates::parse_datetime(text).value_or(DateTime());
  return base::dates::parse_datetime(text.substr(0, text.find('.')), 'T').value_or(DateTime());
}

// Unlike `read_all`, it lets no damaged date hide a budget, and leaves fields alone that have no column.
template <class Record>
std::vector<Record> read_leniently(SQLite::Statement rows) {
  std::vector<int> columns;
  base::for_each_field<Record>([&](const auto& field) {
    int column = rows.getColumnCount() - 1;
    while (column >= 0 && !base::text::same_letters(rows.getColumnName(column), field.name)) --column;
    columns.push_back(column);
  });
  std::vector<Record> records;
  while (rows.executeStep()) {
    Record& record = records.emplace_back();
    auto next = columns.begin();
    base::for_each_field<Record>([&](const auto& field) {
      auto& member = record.*field.member;
      using Value = std::remove_reference_t<decltype(member)>;
      const int column = *next++;
      if (column < 0) return;
      if constexpr (std::same_as<Value, Date>)
        member = base::dates::parse_date(rows.getColumn(column).getText()).value_or(date::year(1970) / 1 / 1);
      else if constexpr (std::same_as<Value, DateTime>)
        member = lenient_time(rows.getColumn(column).getText());
      else
        member = value_at<Value>(rows, column);
    });
    if constexpr (std::same_as<Record, Budget>) record.status = models::budget::status_at(record.used_share());
  }
  return records;
}

template <class Record, class... Values>
Result<std::vector<Record>> list(SQLite::Database& connection, const std::string& sql, const Values&... values) {
  return attempt([&] { return read_leniently<Record>(query(connection, sql, values...)); });
}

template <class Record>
Result<std::optional<Record>> first_of(Result<std::vector<Record>> records) {
  return records.map([](const auto& all) { return all.empty() ? std::nullopt : std::optional(all.front()); });
}

BudgetAlert alert_about(const Budget& budget) {
  BudgetAlert alert{.patient_id = budget.patient_id,
                    .patient_name = budget.patient_name,
                    .billing_category = budget.billing_category,
                    .usage_percent = budget.usage_percent(),
                    .created_at = base::dates::now()};
  alert.message = fmt::format("Budget {} für {} ", budget.billing_category, budget.patient_name);
  if (budget.status == BudgetStatus::Exhausted) {
    alert.alert_type = "exhausted_100";
    alert.message += fmt::format("ist erschöpft ({:.1f}% verbraucht).", alert.usage_percent);
  } else if (budget.status == BudgetStatus::Critical) {
    alert.alert_type = "critical_90";
    alert.message +=
        fmt::format("ist kritisch ({:.1f}% verbraucht). Nur noch {:.2f} € übrig.", alert.usage_percent, budget.balance);
  } else {
    alert.alert_type = "warning_70";
    alert.message += fmt::format("erreicht {:.1f}% ({:.2f} € verbraucht).", alert.usage_percent, budget.used_amount);
  }
  return alert;
}

}  // namespace

Result<BudgetDb> BudgetDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    BudgetDb store(take(open_connection(file)));
    use_write_ahead_log(*store.connection_);
    store.connection_->exec(schema);
    return store;
  });
}

Result<std::optional<Budget>> BudgetDb::get_budget(std::int64_t patient_id, const std::string& category,
                                                   Date period_start) const {
  return first_of(list<Budget>(
      *connection_, "SELECT * FROM budgets WHERE patient_id = ?1 AND billing_category = ?2 AND period_start = ?3",
      patient_id, category, period_start));
}

Result<std::vector<Budget>> BudgetDb::get_all_budgets_for_patient(std::int64_t patient_id) const {
  return list<Budget>(*connection_,
                      "SELECT * FROM budgets WHERE patient_id = ?1 ORDER BY period_start DESC, billing_category",
                      patient_id);
}

Result<std::vector<Budget>> BudgetDb::get_all_budgets() const {
  return list<Budget>(*connection_, with_names("budgets", "ORDER BY last_updated DESC"));
}

Result<std::vector<Budget>> BudgetDb::get_budgets_of_year(int year, const std::optional<std::string>& category) const {
  return list<Budget>(
      *connection_,
      with_names("budgets",
                 "WHERE period_start <= ?2 AND period_end >= ?1 AND (?3 IS NULL OR billing_category = ?3) "
                 "ORDER BY last_updated DESC"),
      date::year(year) / 1 / 1, date::year(year) / 12 / 31, category);
}

Result<std::optional<BudgetLimit>> BudgetDb::get_limit_at(std::int64_t patient_id, const std::string& category,
                                                          Date day) const {
  return first_of(list<BudgetLimit>(*connection_,
                                    "SELECT * FROM budget_limits WHERE patient_id = ?1 AND billing_category = ?2 "
                                    "AND ?3 BETWEEN period_start AND period_end ORDER BY period_start DESC, id DESC",
                                    patient_id, category, day));
}

Result<std::int64_t> BudgetDb::set_limit(std::int64_t patient_id, const std::string& category, Date period_start,
                                         Date period_end, double limit_amount, const std::string& notes,
                                         const std::optional<BudgetLimit>& read) {
  return attempt([&] {
    BudgetLimit limit{0, patient_id, category, period_start, period_end, limit_amount, notes};
    limit.created_at = limit.updated_at = base::dates::now();
    Transaction together(*connection_);
    const auto same_period =
        read_leniently<BudgetLimit>(query(*connection_,
                                          "SELECT id, limit_amount, notes FROM budget_limits "
                                          "WHERE patient_id = ?1 AND billing_category = ?2 AND period_start = ?3 "
                                          "AND period_end = ?4 ORDER BY id DESC",
                                          patient_id, category, period_start, period_end));
    if (same_period.empty()) {
      execute_with(*connection_, insert_into("budget_limits", columns_of<BudgetLimit>({"id"})), limit);
      limit.id = connection_->getLastInsertRowid();
    } else {
      const BudgetLimit& stored = same_period.front();
      const auto shown = [](const BudgetLimit& one) { return std::tie(one.limit_amount, one.notes); };
      if (!read || (read->id == stored.id && shown(*read) != shown(stored))) throw base::Failure({changed_meanwhile});
      limit.id = stored.id;
      execute_with(*connection_, update_by_id("budget_limits", {"limit_amount", "notes", "updated_at"}), limit);
    }
    execute_with(*connection_, R"(
        INSERT INTO budgets (patient_id, billing_category, period_start, period_end, limit_amount, balance, last_updated)
        VALUES (:patient_id, :billing_category, :period_start, :period_end, :limit_amount, :limit_amount, :updated_at)
        ON CONFLICT DO UPDATE SET period_end = :period_end, limit_amount = :limit_amount,
            balance = :limit_amount - used_amount, last_updated = :updated_at)",
                 limit);
    together.commit();
    return limit.id;
  });
}

Result<> BudgetDb::debit(const models::invoice::Invoice& invoice) {
  return attempt([&] {
    Transaction together(*connection_);
    budget_ledger::debit(*connection_, invoice);
    together.commit();
  });
}

Result<> BudgetDb::credit(const models::invoice::Invoice& invoice) {
  return attempt([&] {
    Transaction together(*connection_);
    budget_ledger::credit(*connection_, invoice);
    together.commit();
  });
}

Result<std::vector<BudgetTransaction>> BudgetDb::get_transactions(std::int64_t patient_id, std::int64_t most) const {
  return list<BudgetTransaction>(
      *connection_,
      with_names("budget_transactions", "WHERE patient_id = ?1 ORDER BY timestamp DESC, own.id DESC LIMIT ?2"),
      patient_id, most);
}

Result<std::size_t> BudgetDb::recompute_from_invoices(int year) {
  return attempt([&] {
    return static_cast<std::size_t>(execute(*connection_, R"(
        INSERT INTO budgets (patient_id, billing_category, period_start, period_end, used_amount, balance, last_updated)
        SELECT patient_id, category, ?1, ?2, total(total_amount), max(0.0, -total(total_amount)), ?3 FROM invoices
        WHERE status = 'bezahlt' AND period_start BETWEEN ?1 AND ?2 AND typeof(patient_id) = 'integer'
            AND typeof(category) = 'text' AND typeof(total_amount) IN ('real', 'integer')
        GROUP BY patient_id, category
        ON CONFLICT DO UPDATE SET used_amount = excluded.used_amount,
            balance = max(0.0, limit_amount - excluded.used_amount), last_updated = ?3)",
                                            date::year(year) / 1 / 1, date::year(year) / 12 / 31, base::dates::now()));
  });
}

Result<std::vector<BudgetAlert>> BudgetDb::generate_alerts() {
  return attempt([&] {
    const std::string sql = insert_into("budget_alerts", columns_of<BudgetAlert>({"id", "patient_name"}));
    // A budget may outlive its patient, an alert may not: such a one must not cost all others theirs.
    const auto budgets = read_leniently<Budget>(
        query(*connection_,
              with_names("budgets",
                         "WHERE limit_amount > 0 AND period_end >= ?1 AND patients.id IS NOT NULL "
                         "ORDER BY last_updated DESC"),
              base::dates::today()));
    std::vector<BudgetAlert> alerts;
    Transaction together(*connection_);
    for (const Budget& budget : budgets) {
      if (budget.status == BudgetStatus::Healthy) continue;
      BudgetAlert& alert = alerts.emplace_back(alert_about(budget));
      execute_with(*connection_, sql, alert);
      alert.id = connection_->getLastInsertRowid();
    }
    together.commit();
    return alerts;
  });
}

Result<std::vector<BudgetAlert>> BudgetDb::get_unacknowledged_alerts() const {
  return list<BudgetAlert>(*connection_,
                           with_names("budget_alerts", "WHERE acknowledged = 0 ORDER BY own.created_at DESC, own.id"));
}

Result<> BudgetDb::acknowledge_alert(std::int64_t id) {
  return attempt([&] { execute(*connection_, "UPDATE budget_alerts SET acknowledged = 1 WHERE id = ?1", id); });
}

}  // namespace db::budget_db
