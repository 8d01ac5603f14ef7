#include "db/dta_keys_db.h"

#include "base/crypto.h"
#include "db/rows.h"

namespace db::dta_keys_db {
namespace {

const std::string select_keys =
    "SELECT id, payer_id, payer_name, ik_number, public_key_pem, key_type, is_active, created_at, notes FROM dta_keys ";

// As the files need it. An import once stored the form that most programs write, which is the same key.
std::string as_pkcs1(std::string pem) {
  if (pem.find("BEGIN PUBLIC KEY") == pem.npos) return pem;
  return base::crypto::RsaPublicKey::from_pem(pem).and_then(&base::crypto::RsaPublicKey::pkcs1_pem).value_or(pem);
}

DTAKeyEntry read_key(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .payer_id = value_at<std::int64_t>(row, 1),
          .payer_name = value_at<std::string>(row, 2),
          .ik_number = value_at<std::string>(row, 3),
          .public_key_pem = as_pkcs1(value_at<std::string>(row, 4)),
          .key_type = value_at<std::string>(row, 5),
          .is_active = value_at<bool>(row, 6),
          // A key is as good with a damaged time as without.
          .created_at = readable_value_at<base::dates::DateTime>(row, 7).value_or(base::dates::now()),
          .notes = value_at<std::optional<std::string>>(row, 8)};
}

std::optional<DTAKeyEntry> first_key(SQLite::Statement rows) {
  if (!rows.executeStep()) return std::nullopt;
  return read_key(rows);
}

}  // namespace

void create_table(SQLite::Database& connection) {
  connection.exec(R"(CREATE TABLE IF NOT EXISTS dta_keys (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    payer_id INTEGER NOT NULL,
    payer_name TEXT NOT NULL DEFAULT '',
    ik_number TEXT NOT NULL DEFAULT '',
    public_key_pem TEXT NOT NULL,
    key_type TEXT NOT NULL DEFAULT 'RSA-2048',
    is_active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    notes TEXT,
    FOREIGN KEY (payer_id) REFERENCES payers(id) ON DELETE CASCADE
))");
}

Result<DTAKeysDb> DTAKeysDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    DTAKeysDb store(take(open_connection(file)));
    create_table(*store.connection_);
    return store;
  });
}

Result<std::int64_t> DTAKeysDb::insert_key(const DTAKeyEntry& key) {
  return attempt([&] {
    Transaction replacing(*connection_);
    execute(*connection_, "UPDATE dta_keys SET is_active = 0 WHERE payer_id = ?1 AND is_active = 1", key.payer_id);
    execute(*connection_,
            "INSERT INTO dta_keys (payer_id, payer_name, ik_number, public_key_pem, key_type, is_active, created_at, "
            "notes) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8)",
            key.payer_id, key.payer_name, key.ik_number, key.public_key_pem, key.key_type, key.is_active,
            base::dates::now(), key.notes);
    const std::int64_t id = connection_->getLastInsertRowid();
    replacing.commit();
    return id;
  });
}

Result<std::vector<DTAKeyEntry>> DTAKeysDb::get_all_keys(std::optional<std::int64_t> payer_id) const {
  return attempt([&] {
    return read_rows(
        query(*connection_, select_keys + "WHERE ?1 IS NULL OR payer_id = ?1 ORDER BY created_at DESC, id DESC",
              payer_id),
        read_key);
  });
}

Result<std::optional<DTAKeyEntry>> DTAKeysDb::get_key_by_id(std::int64_t id) const {
  return attempt([&] { return first_key(query(*connection_, select_keys + "WHERE id = ?1", id)); });
}

Result<std::optional<DTAKeyEntry>> DTAKeysDb::get_active_key_for_payer(std::int64_t payer_id) const {
  return attempt(
      [&] { return first_key(query(*connection_, select_keys + "WHERE payer_id = ?1 AND is_active = 1", payer_id)); });
}

bool DTAKeysDb::has_active_key(std::int64_t payer_id) const {
  const auto key = get_active_key_for_payer(payer_id);
  return key && *key;
}

Result<int> DTAKeysDb::delete_keys_of_payer(std::int64_t payer_id) {
  return attempt([&] { return execute(*connection_, "DELETE FROM dta_keys WHERE payer_id = ?1", payer_id); });
}

}  // namespace db::dta_keys_db
