#include "db/key_figures.h"

#include "data_dir.h"
#include "db/database.h"

namespace db::key_figures {
namespace {

// Hands on the rows that can be read.
template <class Use, class... Values>
void each_row(SQLite::Database& connection, const std::string& sql, const Use& use, const Values&... values) {
  static_cast<void>(attempt([&] {
    SQLite::Statement rows = query(connection, sql, values...);
    while (rows.executeStep()) static_cast<void>(attempt([&] { use(rows); }));
  }));
}

void add_invoices(KeyFigures& figures, const SQLite::Statement& group) {
  const auto status = value_at<std::string>(group, 0);
  const auto count = figures.invoices_by_status[status] = value_at<std::int64_t>(group, 1);
  const auto amount = value_at<double>(group, 2);
  if (status == "bezahlt") {
    figures.paid_amount = amount;
  } else if (status != "storniert") {
    figures.open_invoices += count;
    figures.open_amount += amount;
  }
}

}  // namespace

Result<KeyFigures> read(base::dates::Date today) {
  return open_connection(data_dir::db_path()).map([&](const Connection& connection) {
    const auto count = [&](const std::string& rows, const auto&... values) {
      std::int64_t counted = 0;
      const auto use = [&](const SQLite::Statement& row) { counted = value_at<std::int64_t>(row, 0); };
      each_row(*connection, "SELECT COUNT(*) FROM " + rows, use, values...);
      return counted;
    };
    KeyFigures figures{.patients = count("patients"),
                       .staff = count("staff"),
                       .active_staff = count("staff WHERE active = 1"),
                       .deployments = count("deployments"),
                       .deployments_today = count("deployments WHERE service_date = ?1", today),
                       .budgets = count("budgets"),
                       .open_alerts = count("budget_alerts WHERE acknowledged = 0"),
                       .medications = count("medications"),
                       .wound_records = count("wound_records")};
    each_row(*connection, "SELECT status, COUNT(*), TOTAL(total_amount) FROM invoices GROUP BY status",
             [&](const SQLite::Statement& group) { add_invoices(figures, group); });
    each_row(*connection, "SELECT action, entity_type, entity_id, created_at FROM audit_log ORDER BY id DESC LIMIT 10",
             [&](const SQLite::Statement& row) {
               figures.recent.push_back({value_at<std::string>(row, 0), value_at<std::string>(row, 1),
                                         value_at<std::int64_t>(row, 2), value_at<std::string>(row, 3)});
             });
    return figures;
  });
}

}  // namespace db::key_figures
