#include "db/billed.h"

#include "base/numbers.h"

namespace db::billed {
namespace {

constexpr char select_totals[] =
    R"(SELECT patient_id, substr(period_start, 1, 7), total(round(total_amount, 2))
    FROM invoices WHERE status <> 'storniert' AND category = ?1 )";

}  // namespace

void drop_billed_lines(SQLite::Database& connection, models::invoice::Invoice& invoice) {
  // The ids alone: the services themselves lie all over a large file.
  SQLite::Statement billed(connection,
                           std::string("SELECT 1 FROM (SELECT ?1 AS id) AS care_services WHERE ") + service_is_billed);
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
  const base::dates::Date start = day_of_month.year() / day_of_month.month() / 1;
  SQLite::Statement row =
      query(connection, std::string(select_totals) + "AND patient_id = ?2 AND period_start >= ?3 AND period_start < ?4",
            category, patient_id, start, start + date::months(1));
  row.executeStep();
  return base::numbers::whole_cents(value_at<double>(row, 2));
}

bool is_full(SQLite::Database& connection, std::int64_t patient_id, const std::string& category,
             base::dates::Date day_of_month) {
  const base::dates::Date start = day_of_month.year() / day_of_month.month() / 1;
  return query(connection, R"(SELECT 1 FROM invoices WHERE patient_id = ?1 AND category = ?2
    AND period_start >= ?3 AND period_start < ?4 AND (created_at >= ?4 OR ?5) AND status <> 'storniert'
    AND total_amount + 0.005 < (SELECT total(amount) FROM invoice_items WHERE invoice_id = invoices.id))",
               patient_id, category, start, start + date::months(1), base::dates::today() >= start + date::months(2))
      .executeStep();
}

}  // namespace db::billed
