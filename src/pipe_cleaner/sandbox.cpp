#include "pipe_cleaner/sandbox.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include <fmt/format.h>

#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"

namespace fs = std::filesystem;

namespace pipe_cleaner {
namespace {

constexpr char schema[] = R"(
CREATE TABLE IF NOT EXISTS patients (
    id INTEGER PRIMARY KEY, first_name TEXT, last_name TEXT, middle_name TEXT, birth_date TEXT,
    street TEXT, street_number TEXT, postal_code TEXT, city TEXT,
    insurance_id TEXT, insurance_name TEXT, insurance_company_id TEXT, care_level TEXT,
    phone TEXT, email TEXT, notes TEXT, sync_token TEXT, created_at TEXT, updated_at TEXT);
CREATE TABLE IF NOT EXISTS staff (
    id INTEGER PRIMARY KEY, first_name TEXT, last_name TEXT, email TEXT, role TEXT, active INTEGER DEFAULT 1,
    created_at TEXT, updated_at TEXT);
CREATE TABLE IF NOT EXISTS payers (
    id INTEGER PRIMARY KEY, name TEXT, ik_number TEXT, contact_person TEXT, created_at TEXT, updated_at TEXT);
CREATE TABLE IF NOT EXISTS prescriptions (
    id INTEGER PRIMARY KEY, patient_id INTEGER, physician TEXT, diagnosis TEXT, status TEXT,
    created_at TEXT, updated_at TEXT);
CREATE TABLE IF NOT EXISTS care_services (
    id INTEGER PRIMARY KEY AUTOINCREMENT, patient_id INTEGER NOT NULL, service_type TEXT NOT NULL,
    service_date TEXT NOT NULL, duration_minutes INTEGER NOT NULL, performed_by TEXT NOT NULL, description TEXT,
    created_at TEXT NOT NULL, updated_at TEXT NOT NULL, billing_category TEXT DEFAULT 'Privat');
CREATE TABLE IF NOT EXISTS budgets (
    id INTEGER PRIMARY KEY, patient_id INTEGER, billing_category TEXT, period_start TEXT, period_end TEXT,
    limit_amount REAL, used_amount REAL, balance REAL, last_updated TEXT,
    UNIQUE(patient_id, billing_category, period_start));)";

template <class... Values>
std::optional<std::int64_t> insert(SQLite::Database& connection, const char* sql, const Values&... values) {
  if (!try_execute(connection, sql, values...)) return std::nullopt;
  return connection.getLastInsertRowid();
}

}  // namespace

fs::path temporary_folder() {
  // A relative one would lie in the installation's data folder, which is the current one. One that is no UTF-8 would
  // be another folder to the program when it is handed to it with "--db".
  const auto named = base::environment::readable("TMPDIR");
  return named && fs::path(*named).is_absolute() ? *named : "/tmp";
}

base::Result<Sandbox> Sandbox::create(const std::string& prefix) {
  const auto nanos = std::max<std::int64_t>(base::dates::now_utc().time_since_epoch().count(), 0);
  const fs::path folder = temporary_folder() / fmt::format("{}{}", prefix, nanos);
  return base::files::make_folder(folder.parent_path()).and_then([&]() -> base::Result<Sandbox> {
    // Never one that is there already: all that it holds will be removed.
    if (mkdir(folder.c_str(), 0700) != 0) return base::fail(std::generic_category().message(errno));
    return Sandbox(folder);
  });
}

Sandbox::~Sandbox() {
  std::error_code ignored;
  if (!folder_.empty()) fs::remove_all(folder_, ignored);
}

db::Connection Sandbox::db() const {
  db::Connection connection = base::take(db::open_connection(file()), "open sandbox db: ");
  connection->exec("PRAGMA foreign_keys = OFF");
  return connection;
}

base::Result<> init_schema(const fs::path& file) {
  return db::attempt([&] {
    const db::Connection connection = base::take(db::open_connection(file));
    db::use_write_ahead_log(*connection);
    connection->exec(schema);
  });
}

std::int64_t count_rows(SQLite::Database& connection, const char* table) {
  return try_select(connection, fmt::format("SELECT COUNT(*) FROM {}", table)).value_or(0);
}

std::string now_str() { return base::dates::format(base::dates::now()); }

std::optional<std::int64_t> payer_insert(SQLite::Database& connection, const std::string& ik, const std::string& name) {
  return insert(connection,
                "INSERT INTO payers (name, ik_number, contact_person, created_at, updated_at) "
                "VALUES (?1,?2,'Ant-Admin',?3,?3)",
                name, ik, now_str());
}

std::optional<std::int64_t> staff_insert(SQLite::Database& connection, const std::string& first_name,
                                         const std::string& last_name, const std::string& email) {
  return insert(connection,
                "INSERT INTO staff (first_name, last_name, email, role, active, created_at, updated_at) "
                "VALUES (?1,?2,?3,'Pflegefachkraft',1,?4,?4)",
                first_name, last_name, email, now_str());
}

std::optional<std::int64_t> patient_insert(SQLite::Database& connection, const std::string& first_name,
                                           const std::string& last_name, std::int64_t number) {
  const std::int64_t id = try_select(connection, "SELECT COALESCE(MAX(id),0)+1 FROM patients").value_or(number + 10000);
  return insert(connection,
                "INSERT INTO patients (id, first_name, last_name, birth_date, street, street_number, postal_code, "
                "city, insurance_id, insurance_name, insurance_company_id, care_level, phone, email, notes, "
                "created_at, updated_at) VALUES (?1, ?2, ?3, '1985-06-01', 'Str.', '1', '12345', 'Stadt', 'KX' || ?4, "
                "'AOK ' || ?4, '999999999', '2', '0170', 'ant' || ?4 || ?5, ?6, ?6, ?6)",
                id, first_name, last_name, number, mail_domain, now_str());
}

std::int64_t care_service_insert(SQLite::Database& connection, std::int64_t patient_id, std::int64_t staff_number,
                                 std::int32_t minutes) {
  return insert(connection,
                "INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by, "
                "description, billing_category, created_at, updated_at) "
                "VALUES (?1,'Grundpflege',?2,?3,?4,'ant','Privat',?5,?5)",
                patient_id, base::dates::today(), minutes, fmt::format("Mitarbeiter-{}", staff_number), now_str())
      .value_or(0);
}

}  // namespace pipe_cleaner
