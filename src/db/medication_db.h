#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/medication.h"

namespace db::medication_db {

using models::medication::Medication;

// The patients' medication plans.
class MedicationDb {
 public:
  static Result<MedicationDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The new id. The store stamps the times itself.
  Result<std::int64_t> insert(Medication medication);
  // Replaces the one that was `read`, unless somebody else has changed it. A medicine never moves to another patient.
  Result<> update(Medication medication, const Medication& read);
  // Refused, in words for a person, once the medicine has been given: its records are the proof.
  Result<int> remove(std::int64_t id);

  Result<std::optional<Medication>> get_by_id(std::int64_t id) const;
  // In the order of the day.
  Result<std::vector<Medication>> get_by_patient(std::int64_t patient_id) const;
  // All plans, by the patients' last names, with the text that changes whenever a medicine is saved. A row that cannot
  // be read must not hide the others: the walk goes on, and its error is the result.
  using Visit = std::function<void(const Medication&, const std::string& patient_name, const std::string& saved_at)>;
  Result<> for_each(const Visit& visit) const;

 private:
  explicit MedicationDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::medication_db
