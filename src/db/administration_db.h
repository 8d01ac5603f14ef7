#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/administration.h"

namespace db::administration_db {

using models::administration::MedicationAdministration;

// Which medicine was given when, and by whom. Records are added, never changed.
class AdministrationDb {
 public:
  static Result<AdministrationDb> open(const std::filesystem::path& file = data_dir::db_path());

  using Doses = std::vector<MedicationAdministration>;

  // The new id. What `test` says against it, knowing the medicine's doses since the day before, refuses the record:
  // whoever gives a dose in another program at the same moment is known too.
  Result<std::int64_t> insert(const MedicationAdministration& administration,
                              const std::function<Result<>(const Doses&)>& test = {});

  // The doses of a medicine that were given since that day, in the order in which they were. Where there are none, the
  // last one before it. One without a day does not count.
  Result<Doses> get_given(std::int64_t medication_id, base::dates::Date since) const;

 private:
  explicit AdministrationDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::administration_db
