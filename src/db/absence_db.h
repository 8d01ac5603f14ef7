#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/absence.h"

namespace db::absence_db {

using models::absence::PatientAbsence;

struct NamedAbsence {
  PatientAbsence absence;
  std::string patient_name;  // "Eva Klein"
};

// A condition on two rows of the table: the patient does not come back between them, since the later one goes on where
// the earlier one ends. One that lies within another is a stay of its own.
inline constexpr char goes_on[] =
    "later.patient_id = earlier.patient_id AND later.to_date > earlier.to_date "
    "AND later.from_date BETWEEN earlier.from_date AND date(earlier.to_date, '+1 day')";

// When patients are away. An absence is entered once and can only be deleted.
class AbsenceDb {
 public:
  static Result<AbsenceDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The latest beginning first.
  Result<std::vector<PatientAbsence>> get_by_patient(std::int64_t patient_id) const;
  // Those that cover the day: of one patient, or of all. The latter end with the last one that goes on from there.
  Result<std::vector<PatientAbsence>> active_on(std::int64_t patient_id, base::dates::Date day) const;
  Result<std::vector<NamedAbsence>> all_active_on(base::dates::Date day) const;
  // The id of the new absence.
  Result<std::int64_t> insert(const PatientAbsence& absence);
  Result<> remove(std::int64_t id);

 private:
  explicit AbsenceDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::absence_db
