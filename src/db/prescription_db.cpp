#include "db/prescription_db.h"

#include <algorithm>

#include "base/text.h"
#include "db/name_search.h"
#include "db/rows.h"

namespace db::prescription_db {
namespace {

using namespace name_search;

using base::dates::Date;
using base::dates::DateTime;
using models::prescription::PrescriptionStatus;

// No value but the ids keeps a prescription out of the register: what cannot be read is empty, 0, active or today.
template <class Value>
Value lenient(const SQLite::Statement& row, int column) {
  if (auto value = readable_value_at<Value>(row, column)) return std::move(*value);
  if constexpr (std::same_as<Value, Date>) return base::dates::today();
  if constexpr (std::same_as<Value, DateTime>) return base::dates::now();
  return Value{};
}

Prescription map_row(const SQLite::Statement& row) {
  Prescription prescription;
  int column = 0;
  base::for_each_field<Prescription>([&](const auto& field) {
    auto& member = prescription.*field.member;
    using Value = std::remove_reference_t<decltype(member)>;
    member = std::same_as<Value, std::int64_t> ? value_at<Value>(row, column) : lenient<Value>(row, column);
    ++column;
  });
  return prescription;
}

template <class... Values>
std::vector<Prescription> select(SQLite::Database& connection, const std::string& condition, const Values&... values) {
  const std::string sql = "SELECT " + base::text::join(columns_of<Prescription>(), ", ") + " FROM prescriptions " +
                          condition + " ORDER BY valid_until";
  return read_rows(query(connection, sql, values...), map_row);
}

}  // namespace

Result<PrescriptionDb> PrescriptionDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    PrescriptionDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS prescriptions (
                id INTEGER PRIMARY KEY AUTOINCREMENT,
                patient_id INTEGER NOT NULL,
                prescription_type TEXT NOT NULL DEFAULT '',
                prescription_number TEXT NOT NULL DEFAULT '',
                issued_date TEXT NOT NULL,
                valid_until TEXT NOT NULL,
                diagnosis_key TEXT DEFAULT '',
                diagnosis_text TEXT DEFAULT '',
                doctor_name TEXT DEFAULT '',
                doctor_ik TEXT DEFAULT '',
                doctor_address TEXT DEFAULT '',
                quantity_approved INTEGER DEFAULT 0,
                quantity_used INTEGER DEFAULT 0,
                status TEXT DEFAULT 'active',
                notes TEXT DEFAULT '',
                created_at TEXT NOT NULL,
                updated_at TEXT NOT NULL,
                FOREIGN KEY(patient_id) REFERENCES patients(id)
            );
            CREATE INDEX IF NOT EXISTS idx_prescriptions_patient ON prescriptions(patient_id);
            CREATE INDEX IF NOT EXISTS idx_prescriptions_status ON prescriptions(status);)");
    // A table without this column fails when it is read, and must not keep the whole program from starting.
    store.connection_->tryExec("CREATE INDEX IF NOT EXISTS idx_prescriptions_valid ON prescriptions(valid_until)");
    for (const char* declaration : {"prescription_number TEXT NOT NULL DEFAULT ''", "diagnosis_text TEXT DEFAULT ''",
                                    "doctor_address TEXT DEFAULT ''"})
      add_missing_column(*store.connection_, "prescriptions", declaration);
    return store;
  });
}

Result<std::int64_t> PrescriptionDb::insert(Prescription prescription) {
  return attempt([&] {
    prescription.created_at = prescription.updated_at = base::dates::now();
    execute_with(*connection_, insert_into("prescriptions", columns_of<Prescription>({"id"})), prescription);
    return connection_->getLastInsertRowid();
  });
}

Result<> PrescriptionDb::update(Prescription prescription, const Prescription& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    expect_unchanged(take(get_by_id(prescription.id)), read);
    prescription.updated_at = base::dates::now();
    execute_with(*connection_,
                 update_by_id("prescriptions", columns_of<Prescription>({"id", "patient_id", "created_at"})),
                 prescription);
    unless_changed.commit();
  });
}

Result<int> PrescriptionDb::remove(std::int64_t id) {
  return attempt([&] { return execute(*connection_, "DELETE FROM prescriptions WHERE id = ?1", id); });
}

Result<bool> PrescriptionDb::increment_usage(std::int64_t id, std::int32_t delta) {
  return attempt([&] {
    using enum PrescriptionStatus;
    Transaction together(*connection_);
    const auto found = take(get_by_id(id));
    if (!found) throw base::Failure({"Verordnung nicht gefunden."});
    const std::int64_t wanted = std::max<std::int64_t>(std::int64_t{found->quantity_used} + delta, 0);
    const bool used_up = wanted >= found->quantity_approved;
    const bool closed = found->status == Expired || found->status == Cancelled;
    const PrescriptionStatus by_count = used_up ? UsedUp : Active;
    execute(*connection_, "UPDATE prescriptions SET quantity_used = ?1, status = ?2, updated_at = ?3 WHERE id = ?4",
            std::min<std::int64_t>(wanted, found->quantity_approved), closed ? found->status : by_count,
            base::dates::now(), id);
    together.commit();
    return used_up;
  });
}

Result<std::optional<Prescription>> PrescriptionDb::get_by_id(std::int64_t id) const {
  return attempt([&] {
    auto found = select(*connection_, "WHERE id = ?1", id);
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
  });
}

Result<std::vector<Prescription>> PrescriptionDb::get_all() const {
  return attempt([&] { return select(*connection_, ""); });
}

Result<std::vector<PrescriptionSummary>> PrescriptionDb::search(const std::string& text) const {
  return attempt([&] {
    know_letters(*connection_);
    SQLite::Statement rows = query(
        *connection_,
        "SELECT p.id, COALESCE(pt.first_name || ' ' || pt.last_name, 'ID ' || p.patient_id), p.prescription_type, "
        "p.issued_date, p.valid_until, p.quantity_approved, p.quantity_used, p.status, p.patient_id "
        "FROM prescriptions p LEFT JOIN patients pt ON p.patient_id = pt.id "
        "WHERE ?1 = '%%' OR " +
            std::string(name_in_either_order) +
            " LIKE ?1 OR letters(p.diagnosis_key) LIKE ?1 OR letters(p.diagnosis_text) LIKE ?1 "
            "OR letters(p.doctor_name) LIKE ?1 ORDER BY p.valid_until",
        pattern(text));
    std::vector<PrescriptionSummary> found;
    while (rows.executeStep())
      found.push_back({.id = value_at<std::int64_t>(rows, 0),
                       .patient_id = value_at<std::int64_t>(rows, 8),
                       .patient_name = lenient<std::string>(rows, 1),
                       .prescription_type = lenient<std::string>(rows, 2),
                       .issued_date = lenient<Date>(rows, 3),
                       .valid_until = lenient<Date>(rows, 4),
                       .quantity_approved = lenient<std::int32_t>(rows, 5),
                       .quantity_used = lenient<std::int32_t>(rows, 6),
                       .status = lenient<PrescriptionStatus>(rows, 7)});
    return found;
  });
}

Result<std::vector<std::int64_t>> PrescriptionDb::get_overdue(Date today) const { return get_expiring_soon(today, -1); }

Result<std::vector<std::int64_t>> PrescriptionDb::get_expiring_soon(Date today, int days) const {
  return attempt([&] {
    return read_ids(query(*connection_,
                          "SELECT id FROM prescriptions WHERE valid_until <= ?1 AND (status = 'active' OR status = "
                          "'used_up' AND valid_until >= ?2) ORDER BY valid_until",
                          base::dates::days_after(today, days), today));
  });
}

}  // namespace db::prescription_db
