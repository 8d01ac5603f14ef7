#include "db/patient_db.h"

#include <fmt/format.h>

#include "base/digits.h"
#include "base/numbers.h"
#include "base/text.h"
#include "db/billed.h"
#include "db/deployment_db.h"
#include "db/name_search.h"
#include "db/number_columns.h"
#include "db/rows.h"
#include "db/with_store.h"
#include "models/sync_token.h"

namespace db::patient_db {
namespace {

using namespace name_search;

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS patients (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    first_name TEXT NOT NULL,
    last_name TEXT NOT NULL,
    middle_name TEXT,
    birth_date TEXT NOT NULL,
    street TEXT,
    street_number TEXT,
    postal_code TEXT,
    city TEXT,
    insurance_id TEXT,
    insurance_name TEXT,
    insurance_company_id TEXT,
    care_level TEXT,
    health_billing TEXT,
    care_billing TEXT,
    invoice_recipient TEXT,
    invoice_recipient_first_name TEXT,
    invoice_recipient_last_name TEXT,
    invoice_recipient_street TEXT,
    invoice_recipient_street_number TEXT,
    invoice_recipient_postal_code TEXT,
    invoice_recipient_city TEXT,
    invoice_recipient_email TEXT,
    diagnoses TEXT,
    allergies TEXT,
    intolerances TEXT,
    emergency_contact_name TEXT,
    emergency_contact_phone TEXT,
    emergency_contact_relation TEXT,
    biography TEXT,
    phone TEXT,
    email TEXT,
    notes TEXT,
    preferred_time_start TEXT,
    preferred_time_end TEXT,
    required_qualifications TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_patients_name ON patients(last_name, id, first_name);)";

// Columns that came later, in the order in which they came.
constexpr const char* newer_columns[] = {"icd_10_codes TEXT",
                                         "relief_budget REAL",
                                         "health_billing_first_name TEXT",
                                         "health_billing_last_name TEXT",
                                         "health_billing_street TEXT",
                                         "health_billing_street_number TEXT",
                                         "health_billing_postal_code TEXT",
                                         "health_billing_city TEXT",
                                         "care_billing_first_name TEXT",
                                         "care_billing_last_name TEXT",
                                         "care_billing_street TEXT",
                                         "care_billing_street_number TEXT",
                                         "care_billing_postal_code TEXT",
                                         "care_billing_city TEXT",
                                         "invoice_recipient_company TEXT",
                                         "preferred_time_start TEXT",
                                         "preferred_time_end TEXT",
                                         "required_qualifications TEXT NOT NULL DEFAULT ''",
                                         "sync_token TEXT"};

const std::string unbilled_services =
    std::string("care_services WHERE patient_id = ?1 AND NOT ") + billed::service_is_billed;

template <class Record>
const std::string& select_patients() {
  static const std::string select = [] {
    std::vector<std::string> columns;
    base::for_each_field<Record>([&](const auto& field) {
      const std::string name = field.name;
      // Older tables hold NULL in texts that are never absent. Only a patient without a name is no patient.
      const bool text = std::is_same_v<decltype(field.member), std::string Record::*>;
      const bool required = name == "first_name" || name == "last_name";
      const std::string compared = name == "insurance_name" || name == "care_level"           ? trimmed(name)
                                   : name == "insurance_id" || name == "insurance_company_id" ? without_blanks(name)
                                                                                              : name;
      // A missing date becomes one that is visibly wrong, and in reach of the form that mends it.
      const char* const if_missing = name == "birth_date"                           ? "'0001-01-01'"
                                     : name == "created_at" || name == "updated_at" ? "'0001-01-01 00:00:00'"
                                     : text && !required                            ? "''"
                                                                                    : nullptr;
      columns.push_back(if_missing ? fmt::format("ifnull(nullif({}, ''), {}) AS {}", compared, if_missing, name)
                                   : name);
    });
    return "SELECT " + base::text::join(columns, ", ") + " FROM patients ";
  }();
  return select;
}

// Whoever is told that somebody cannot be read must learn who that is.
template <class Record>
std::vector<Record> read_patients(SQLite::Statement rows) {
  const Reader<Record> reader(rows);
  std::vector<Record> patients;
  while (rows.executeStep()) {
    auto patient = attempt([&] { return reader.read(); });
    if (!patient) take(patient, "Patient " + rows.getColumn(0).getString() + ": ");
    patients.push_back(std::move(*patient));
  }
  return patients;
}

PatientName read_name(const SQLite::Statement& row) {
  return {value_at<std::int64_t>(row, 0), value_at<std::string>(row, 1), value_at<std::string>(row, 2)};
}

}  // namespace

Result<PatientDb> PatientDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    PatientDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    // This store is opened all the time, and to ask for each of its columns would take longer than most of its work.
    const auto whole = attempt([&] { SQLite::Statement(*store.connection_, select_patients<Patient>()); });
    if (whole) return store;
    for (const char* declaration : newer_columns) add_missing_column(*store.connection_, "patients", declaration);
    // The oldest tables hold little more than the names.
    for (const std::string& column : columns_of<Patient>())
      add_missing_column(*store.connection_, "patients", column + " TEXT");
    return store;
  });
}

Result<int> PatientDb::insert(const Patient& patient) {
  return attempt([&] {
    static const std::string sql = insert_into("patients", columns_of<Patient>({"id", "sync_token"}));
    Transaction with_token(*connection_);
    const int written = execute_with(*connection_, sql, patient);
    // A second statement, so that change capture logs the row and its token as it does everywhere.
    execute(*connection_, "UPDATE patients SET sync_token = ?1 WHERE id = ?2",
            patient.sync_token ? *patient.sync_token : models::sync_token::for_patient(),
            connection_->getLastInsertRowid());
    with_token.commit();
    return written;
  });
}

Result<int> PatientDb::update(const Patient& patient) {
  return attempt([&] {
    static const std::string sql = update_by_id("patients", columns_of<Patient>({"id", "sync_token", "created_at"}));
    return execute_with(*connection_, sql, patient);
  });
}

Result<std::int64_t> PatientDb::create(Patient patient) {
  patient.created_at = patient.updated_at = base::dates::now();
  return insert(patient).map([&](int) { return connection_->getLastInsertRowid(); });
}

Result<> PatientDb::change(std::int64_t id, const std::function<Result<>(Patient&)>& work) {
  return attempt([&] {
    Transaction together(*connection_);
    auto patient = take(get_by_id(id));
    if (!patient) throw base::Failure({deleted_meanwhile});
    take(work(*patient));
    patient->updated_at = base::dates::now();
    take(update(*patient));
    together.commit();
  });
}

Result<Belongings> PatientDb::count_belongings(std::int64_t id) const {
  return attempt([&] {
    const auto count = [&](const std::string& rows) {
      SQLite::Statement counted = query(*connection_, "SELECT count(*) FROM " + rows, id);
      counted.executeStep();
      return value_at<std::int64_t>(counted, 0);
    };
    const auto count_in = [&](const std::string& table) { return count(table + " WHERE patient_id = ?1"); };
    SQLite::Statement sent = query(*connection_,
                                   "SELECT count(*), total(total_amount) FROM invoices "
                                   "WHERE patient_id = ?1 AND status IN ('gesendet', 'bezahlt')",
                                   id);
    sent.executeStep();
    return Belongings{.invoices = count_in("invoices"),
                      .sent_invoices = value_at<std::int64_t>(sent, 0),
                      .sent_amount = value_at<double>(sent, 1),
                      .unbilled_services = count(unbilled_services),
                      .visits = count_in("deployments"),
                      .prescriptions = count_in("prescriptions"),
                      .medicines = count_in("medications"),
                      .doses = count_in("medication_administrations"),
                      .readings = count_in("vital_signs"),
                      .wound_entries = count_in("wound_records"),
                      .assessments = count_in("sis_records")};
  });
}

Result<std::int64_t> PatientDb::count_unbilled_before(std::int64_t id, base::dates::Date day) const {
  return attempt([&] {
    SQLite::Statement counted =
        query(*connection_, "SELECT count(*) FROM " + unbilled_services + " AND service_date < ?2", id, day);
    counted.executeStep();
    return value_at<std::int64_t>(counted, 0);
  });
}

Result<> PatientDb::remove(std::int64_t id) { return delete_with_records(*connection_, id); }

Result<std::vector<PatientName>> PatientDb::names(const std::string& text) const {
  return attempt([&] {
    know_letters(*connection_);
    SQLite::Statement rows = query(
        *connection_,
        fmt::format("SELECT id, first_name, last_name FROM patients WHERE ?1 = '%%' OR {} LIKE ?1 ORDER BY last_name",
                    name_in_either_order),
        pattern(text));
    std::vector<PatientName> patients;
    while (rows.executeStep())
      if (auto patient = attempt([&] { return read_name(rows); })) patients.push_back(std::move(*patient));
    return patients;
  });
}

Result<models::person::Namesakes> PatientDb::namesakes() const {
  return names().map([](const auto& patients) { return models::person::Namesakes(patients); });
}

Result<std::optional<Patient>> PatientDb::get_by_id(std::int64_t id) const {
  return attempt([&] {
    auto found = read_patients<Patient>(query(*connection_, select_patients<Patient>() + "WHERE id = ?1", id));
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
  });
}

Result<std::optional<PatientName>> PatientDb::by_number(const std::string& number) const {
  return attempt([&] {
    return read_row(query(*connection_,
                          "SELECT id, first_name, last_name FROM patients WHERE id = ?1 OR ?2 <> '' AND upper(" +
                              without_blanks("insurance_id") + ") = upper(?2) ORDER BY id IS NOT ?1 LIMIT 1",
                          base::numbers::parse<std::int64_t>(number), base::digits::without_blanks(number)),
                    read_name);
  });
}

Result<std::vector<std::string>> PatientDb::insurance_numbers(std::int64_t id) const {
  return attempt([&] {
    SQLite::Statement rows =
        query(*connection_,
              fmt::format("SELECT number FROM (SELECT {} AS number FROM patients WHERE id = ?1 UNION SELECT {} FROM "
                          "patients WHERE id = ?1) WHERE number <> ''",
                          without_blanks("insurance_id"), trimmed("insurance_id")),
              id);
    std::vector<std::string> numbers;
    while (rows.executeStep()) numbers.push_back(value_at<std::string>(rows, 0));
    return numbers;
  });
}

template <class Record>
Result<std::vector<Record>> PatientDb::get_all() const {
  return attempt(
      [&] { return read_patients<Record>(query(*connection_, select_patients<Record>() + "ORDER BY last_name")); });
}
template Result<std::vector<Patient>> PatientDb::get_all() const;
template Result<std::vector<PatientSummary>> PatientDb::get_all() const;

template <class Record>
Result<std::vector<Record>> PatientDb::search_by_name(const std::string& text) const {
  return attempt([&] {
    know_letters(*connection_);
    return read_patients<Record>(query(*connection_,
                                       fmt::format("{} WHERE {} LIKE ?1 ORDER BY last_name, first_name",
                                                   select_patients<Record>(), name_in_either_order),
                                       pattern(text)));
  });
}
template Result<std::vector<Patient>> PatientDb::search_by_name(const std::string&) const;
template Result<std::vector<PatientSummary>> PatientDb::search_by_name(const std::string&) const;

Result<std::string> PatientDb::sync_token_of(std::int64_t id) {
  return attempt([&] {
    const auto patient = take(get_by_id(id));
    if (!patient) throw base::Failure({fmt::format("Patient mit ID {} nicht gefunden", id)});
    if (patient->sync_token && !patient->sync_token->empty()) return *patient->sync_token;
    const std::string token = models::sync_token::for_patient();
    take(set_sync_token(id, token));
    return token;
  });
}

Result<> PatientDb::set_sync_token(std::int64_t id, const std::string& token) {
  return attempt([&] {
    execute(*connection_, "UPDATE patients SET sync_token = ?1, updated_at = datetime('now') WHERE id = ?2", token, id);
  });
}

std::string told_apart(const std::string& name, std::int64_t id) {
  return with_store(&PatientDb::namesakes).value_or(models::person::Namesakes()).told_apart(name, id);
}

Result<> delete_with_records(SQLite::Database& connection, std::int64_t id) {
  return attempt([&] {
    Transaction together(connection);
    if (has_table(connection, "deployments") && has_table(connection, "visit_confirmations"))
      deployment_db::remove_withdrawn_confirmations(connection, "patient_id", id);
    // What refers to another table goes before it. What is not named here keeps the patient: a contact or an absence
    // was entered for a reason.
    for (const char* table : {"deployments", "medication_administrations", "invoices", "care_services", "medications",
                              "prescriptions", "vital_signs", "wound_records", "budget_alerts", "budget_transactions",
                              "budget_limits", "budgets", "sis_records"})
      if (has_table(connection, table))
        execute(connection, fmt::format("DELETE FROM {} WHERE patient_id = ?1", table), id);
    // They name only whom they are about, and would soon be taken for somebody of the same name. What a person has
    // entered may be about more than the patient.
    if (has_table(connection, "tasks"))
      execute(connection, "DELETE FROM tasks WHERE patient_id = ?1 AND source = 'erinnerung' AND status = 'offen'", id);
    execute(connection, "DELETE FROM patients WHERE id = ?1", id);
    together.commit();
  });
}

}  // namespace db::patient_db
