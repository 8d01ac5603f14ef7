#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/prescription.h"

namespace db::prescription_db {

using models::prescription::Prescription;
using models::prescription::PrescriptionSummary;

// The doctors' prescriptions. Every list begins with the one that ends first.
class PrescriptionDb {
 public:
  static Result<PrescriptionDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The new id. The store stamps the times itself.
  Result<std::int64_t> insert(Prescription prescription);
  // Replaces the one that was `read`, unless somebody else has changed it. It never moves to another patient.
  Result<> update(Prescription prescription, const Prescription& read);
  Result<int> remove(std::int64_t id);
  // Counts units up or down, between none and all approved, and tells whether all are used now. An active prescription
  // becomes used up and back; a cancelled or expired one stays so.
  Result<bool> increment_usage(std::int64_t id, std::int32_t delta);

  Result<std::optional<Prescription>> get_by_id(std::int64_t id) const;
  Result<std::vector<Prescription>> get_all() const;
  // By a part of the patient's first or last name, the diagnosis or the doctor's name; all for an empty text.
  Result<std::vector<PrescriptionSummary>> search(const std::string& text) const;

  // The ids of the active ones that ended before today, and of those together with all that end within so many days.
  // Those that are used up count until their last day: the care goes on, and needs the next prescription.
  Result<std::vector<std::int64_t>> get_overdue(base::dates::Date today) const;
  Result<std::vector<std::int64_t>> get_expiring_soon(base::dates::Date today, int days) const;

 private:
  explicit PrescriptionDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::prescription_db
