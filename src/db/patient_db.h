#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/patient.h"
#include "models/person.h"

namespace db::patient_db {

using models::patient::Patient;
using models::patient::PatientSummary;

// For whoever stores something of a patient whom somebody else has just deleted.
inline constexpr char patient_deleted[] = "Dieser Patient wurde inzwischen gelöscht.";

struct PatientName {
  std::int64_t id;
  std::string first_name;
  std::string last_name;
};

// What is deleted together with a patient, as far as somebody may regret it.
struct Belongings {
  std::int64_t invoices = 0;
  std::int64_t sent_invoices = 0;  // or paid
  double sent_amount = 0;
  std::int64_t unbilled_services = 0;
  std::int64_t visits = 0;
  std::int64_t prescriptions = 0;
  std::int64_t medicines = 0;
  std::int64_t doses = 0;
  std::int64_t readings = 0;
  std::int64_t wound_entries = 0;
  std::int64_t assessments = 0;
};

// The patients.
class PatientDb {
 public:
  static Result<PatientDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The number of rows written. A new patient without synchronisation token gets one; an update never touches the
  // token or `created_at`, and writes nothing (0) when the patient was deleted meanwhile.
  Result<int> insert(const Patient& patient);
  Result<int> update(const Patient& patient);

  // The id of a new patient, who comes into being now.
  Result<std::int64_t> create(Patient patient);
  // Reads the patient, lets her be changed and writes her, so that nothing is lost of what another program changed.
  Result<> change(std::int64_t id, const std::function<Result<>(Patient&)>& work);
  Result<Belongings> count_belongings(std::int64_t id) const;
  Result<> remove(std::int64_t id);  // as `delete_with_records`
  // The services from before that day that stand on no invoice.
  Result<std::int64_t> count_unbilled_before(std::int64_t id, base::dates::Date day) const;

  // For pick lists, by last name: everybody, or those whom `search_by_name` finds. A single name that cannot be read is
  // left out.
  Result<std::vector<PatientName>> names(const std::string& text = "") const;
  Result<models::person::Namesakes> namesakes() const;
  Result<std::optional<Patient>> get_by_id(std::int64_t id) const;
  // Whoever has that number as id, or else as insurance number.
  Result<std::optional<PatientName>> by_number(const std::string& number) const;
  // The insurance number without its blanks and, where it differs, as it was once typed.
  Result<std::vector<std::string>> insurance_numbers(std::int64_t id) const;
  // Whole patients, or a PatientSummary of each.
  template <class Record = Patient>
  Result<std::vector<Record>> get_all() const;
  // By a part of "Eva Klein" or "Klein, Eva", whatever the case of its letters; "%" and "_" stand for any characters
  // and any one.
  template <class Record = Patient>
  Result<std::vector<Record>> search_by_name(const std::string& text) const;
  // The patient's stored token. A patient who has none gets one.
  Result<std::string> sync_token_of(std::int64_t id);
  Result<> set_sync_token(std::int64_t id, const std::string& token);

 private:
  explicit PatientDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

// The name, with the number behind it where another patient has the same one.
std::string told_apart(const std::string& name, std::int64_t id);

// Deletes the patient with visits, services, invoices and care documentation: all of it, or nothing where another
// record still needs the patient. Somebody who is already gone is no error.
Result<> delete_with_records(SQLite::Database& connection, std::int64_t id);

}  // namespace db::patient_db
