#include "db/billed.h"

#include "base/numbers.h"

namespace db::billed {
namespace {

constexpr char select_totals[] =
    R"(SELECT patient_id, substr(period_start, 1, 7) AS month, total(round(total_amount, 2))
    FROM invoices WHERE status <> 'storniert' AND category = ?1 )";

}  // namespace

void drop_billed_lines(SQLite::Database& connection, models::invoice::Invoice& invoice) {
  SQLite::Statement billed(connection,
                           std::string("SELECT 1 FROM care_services WHERE id = ?1 AND ") + service_is_billed);
  std::erase_if(invoice.items, [&](const models::invoice::InvoiceItem& item) {
    billed.reset();
    bind(billed, 1, item.care_service_id);
    return billed.executeStep();
  });
}

MonthTotals totals_by_month(SQLite::Database& connection, const std::string& category) {
  MonthTotals totals;
  SQLite::Statement rows = query(connection, std::string(select_totals) + "GROUP BY 1, 2", category);
  while (rows.executeStep())
    totals.emplace(std::pair(value_at<std::int64_t>(rows, 0), value_at<std::string>(rows, 1)),
                   base::numbers::whole_cents(value_at<double>(rows, 2)));
  return totals;
}

double total_of_month(SQLite::Database& connection, std::int64_t patient_id, const std::string& category,
                      base::dates::Date day_of_month) {
  SQLite::Statement row =
      query(connection, std::string(select_totals) + "AND patient_id = ?2 AND month = substr(?3, 1, 7)", category,
            patient_id, day_of_month);
  row.executeStep();
  return base::numbers::whole_cents(value_at<double>(row, 2));
}

}  // namespace db::billed
