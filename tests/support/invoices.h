#pragma once

#include <string>
#include <vector>

#include "db/all_stores.h"
#include "db/invoice_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/patients.h"

namespace support {

// All tables of a data folder, and the quick ways to something that can be billed.
class Tables {
 public:
  explicit Tables(const DataFolder& folder) : connection_(folder.database()) { base::take(db::open_all_stores()); }

  void run(const std::string& sql) { connection_.exec(sql); }
  // Every row of the answer, its columns joined by "|", its rows by line breaks.
  std::string rows(const std::string& sql) {
    std::vector<std::string> lines;
    for (SQLite::Statement row(connection_, sql); row.executeStep();) {
      std::vector<std::string> cells;
      for (int column = 0; column < row.getColumnCount(); ++column) cells.push_back(row.getColumn(column).getString());
      lines.push_back(base::text::join(cells, "|"));
    }
    return base::text::join(lines, "\n");
  }

  // Each returns the id of what it stored.
  std::int64_t add(const models::patient::Patient& patient) {
    base::take(db::with_store(&db::patient_db::PatientDb::insert, patient));
    return std::stoll(rows("SELECT max(id) FROM patients"));
  }
  std::int64_t add_service(std::int64_t patient_id, const std::string& day, const std::string& type, int minutes,
                           const std::string& category, const std::string& performed_by = "Anna") {
    db::execute(
        connection_,
        "INSERT INTO care_services (patient_id, service_date, service_type, duration_minutes, billing_category, "
        "performed_by, created_at, updated_at) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?7)",
        patient_id, day, type, minutes, category, performed_by, "2025-01-01 08:00:00");
    return connection_.getLastInsertRowid();
  }
  // An invoice for a month ("2025-03") with a line, and a service behind it, for each amount.
  std::int64_t add_invoice(std::int64_t patient_id, const std::string& month, const std::string& category,
                           const std::vector<double>& amounts) {
    const base::dates::Date start = *base::dates::parse_date(month + "-01");
    models::invoice::Invoice invoice{
        .patient_id = patient_id,
        .patient_name =
            rows("SELECT first_name || ' ' || last_name FROM patients WHERE id = " + std::to_string(patient_id)),
        .category = category,
        .period_start = start,
        .period_end = start + date::months(1),
        .item_count = static_cast<std::int32_t>(amounts.size()),
        .created_at = base::dates::now(),
        .updated_at = base::dates::now()};
    for (const double amount : amounts) {
      invoice.items.push_back({.care_service_id = add_service(patient_id, month + "-01", "Grundpflege", 30, category),
                               .service_type = "Grundpflege",
                               .service_date = start,
                               .duration_minutes = 30,
                               .billing_category = category,
                               .amount = amount});
      invoice.total_amount += amount;
    }
    return base::take(db::with_store(&db::invoice_db::InvoiceDb::insert, invoice));
  }

 private:
  SQLite::Database connection_;
};

// The same in a folder of its own.
struct Practice : DataFolder, Tables {
  Practice() : Tables(static_cast<const DataFolder&>(*this)) {}
};

}  // namespace support
