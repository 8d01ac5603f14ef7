#pragma once

#include <cstdint>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/contact.h"

namespace db::contact_db {

using models::contact::PatientContact;

// The patients' contact persons. One is entered once and can only be deleted.
class ContactDb {
 public:
  static Result<ContactDb> open(const std::filesystem::path& file = data_dir::db_path());

  // By role, then by name.
  Result<std::vector<PatientContact>> get_by_patient(std::int64_t patient_id) const;
  // The id of the new contact.
  Result<std::int64_t> insert(const PatientContact& contact);
  Result<> remove(std::int64_t id);

 private:
  explicit ContactDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::contact_db
