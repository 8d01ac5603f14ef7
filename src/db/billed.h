#pragma once

#include <map>

#include "db/database.h"
#include "models/invoice.h"

// What has been billed. A cancelled invoice bills nothing: its services can be billed again, and its total counts
// nowhere. Used by the stores, inside `attempt`.
namespace db::billed {

// For a statement about `care_services`: whether the service stands on an invoice. It reads nothing but indexes, so
// that it may be asked of a million services.
inline constexpr char service_is_billed[] = R"(EXISTS (SELECT 1 FROM invoice_items
    WHERE care_service_id = care_services.id AND invoice_id NOT IN (SELECT id FROM invoices WHERE status = 'storniert')))";

// Takes the lines off an invoice that some other one has already.
void drop_billed_lines(SQLite::Database& connection, models::invoice::Invoice& invoice);

// What the invoices of one category ask of each patient for a month ("2025-03"), in whole cents.
using MonthTotals = std::map<std::pair<std::int64_t, std::string>, double>;
MonthTotals totals_by_month(SQLite::Database& connection, const std::string& category);
double total_of_month(SQLite::Database& connection, std::int64_t patient_id, const std::string& category,
                      base::dates::Date day_of_month);
// Whether the cap cut an invoice that was made after the month's end, or any once the following month is over, too.
// Then nothing more is asked for that month, though the patient's care level may have been raised since.
bool is_full(SQLite::Database& connection, std::int64_t patient_id, const std::string& category,
             base::dates::Date day_of_month);

}  // namespace db::billed
