#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"

namespace db::dta_keys_db {

// A payer's public key, with the payer's name and number as they were when it came.
struct DTAKeyEntry {
  std::int64_t id = 0;
  std::int64_t payer_id = 0;
  std::string payer_name;
  std::string ik_number;
  std::string public_key_pem;
  std::string key_type = "RSA-2048";
  bool is_active = true;
  base::dates::DateTime created_at;
  std::optional<std::string> notes;
};

// The keys for which billing files are encrypted. A payer has one active key at most.
class DTAKeysDb {
 public:
  static Result<DTAKeysDb> open(const std::filesystem::path& file = data_dir::db_path());

  // The new key's id. It takes the place of the payer's active one.
  Result<std::int64_t> insert_key(const DTAKeyEntry& key);

  // Of one payer or of all, newest first.
  Result<std::vector<DTAKeyEntry>> get_all_keys(std::optional<std::int64_t> payer_id = {}) const;
  Result<std::optional<DTAKeyEntry>> get_key_by_id(std::int64_t id) const;
  Result<std::optional<DTAKeyEntry>> get_active_key_for_payer(std::int64_t payer_id) const;
  bool has_active_key(std::int64_t payer_id) const;

  // How many went: all of them, or none while an office or a channel is bound to one.
  Result<int> delete_keys_of_payer(std::int64_t payer_id);

 private:
  explicit DTAKeysDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

// For the stores whose tables refer to this one.
void create_table(SQLite::Database& connection);

}  // namespace db::dta_keys_db
