#pragma once

#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"
#include "models/kim_contact.h"

namespace db::kim_registry {

using models::kim_contact::KimContact;

// The address book for KIM mail.
class KimRegistry {
 public:
  static Result<KimRegistry> open(const std::filesystem::path& file = data_dir::db_path());

  // By a whole IK number, or by a part of the name or organisation, where "%" and "_" stand for any characters and any
  // one. Ordered by name.
  Result<std::vector<KimContact>> find(const std::string& text) const;

  // A contact with the same Telematik-ID is replaced whole.
  Result<> upsert(const KimContact& contact);
  // Up to the first one that is refused; those before it stay.
  Result<> upsert_each(const std::vector<KimContact>& contacts);

 private:
  explicit KimRegistry(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

}  // namespace db::kim_registry
