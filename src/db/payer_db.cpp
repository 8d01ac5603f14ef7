#include "db/payer_db.h"

#include "db/audit_db.h"
#include "db/number_columns.h"

namespace db::payer_db {
namespace {

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS payers (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    ik_number TEXT NOT NULL,
    art TEXT NOT NULL DEFAULT 'gesetzlich',
    address TEXT,
    postal_code TEXT,
    city TEXT,
    contact_person TEXT,
    contact_email TEXT,
    contact_phone TEXT,
    contract_number TEXT,
    notes TEXT,
    billing_address TEXT,
    billing_postal_code TEXT,
    billing_city TEXT,
    agreement_terms TEXT,
    active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
);)";

constexpr const char* newer_columns[] = {"art TEXT NOT NULL DEFAULT 'gesetzlich'",
                                         "contract_number TEXT",
                                         "notes TEXT",
                                         "billing_address TEXT",
                                         "billing_postal_code TEXT",
                                         "billing_city TEXT",
                                         "active INTEGER NOT NULL DEFAULT 1"};

// A kind or a switch that cannot be read has its default.
const std::string select_payers =
    "SELECT id, " + trimmed("name") + " AS name, " + without_blanks("ik_number") + R"( AS ik_number,
    CASE typeof(art) WHEN 'text' THEN art ELSE 'gesetzlich' END AS art, address, postal_code, city, contact_person,
    contact_email, contact_phone, contract_number, notes, billing_address, billing_postal_code, billing_city,
    agreement_terms, typeof(active) <> 'integer' OR active = 1 AS active, created_at, updated_at
    FROM payers )";

int write(SQLite::Database& connection, const Payer& payer) {
  return execute_with(connection, update_by_id("payers", columns_of<Payer>({"id", "created_at"})), payer);
}

}  // namespace

Result<PayerDb> PayerDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    PayerDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    for (const char* declaration : newer_columns) add_missing_column(*store.connection_, "payers", declaration);
    return store;
  });
}

Result<std::vector<Payer>> PayerDb::get_all() const {
  return attempt([&] { return read_all<Payer>(query(*connection_, select_payers + "ORDER BY name, id")); });
}

Result<std::optional<Payer>> PayerDb::get_by_id(std::int64_t id) const {
  return attempt([&] { return read_first<Payer>(query(*connection_, select_payers + "WHERE id = ?1", id)); });
}

Result<std::int64_t> PayerDb::insert(const Payer& payer) {
  return attempt([&] {
    execute_with(*connection_, insert_into("payers", columns_of<Payer>({"id"})), payer);
    const std::int64_t id = connection_->getLastInsertRowid();
    log_audit("create", "payer", id, "user", {}, payer.name);
    return id;
  });
}

Result<int> PayerDb::update(const Payer& payer) {
  return attempt([&] {
    const int changed = write(*connection_, payer);
    log_audit("update", "payer", payer.id, "user", {}, payer.name);
    return changed;
  });
}

Result<> PayerDb::save(const Payer& payer, const Payer& read) {
  if (payer.id == 0) return insert(payer).map([](std::int64_t) {});
  return attempt([&] {
    Transaction unless_changed(*connection_);
    expect_unchanged(take(get_by_id(payer.id)), read);
    write(*connection_, payer);
    unless_changed.commit();
    log_audit("update", "payer", payer.id, "user", {}, payer.name);
  });
}

Result<int> PayerDb::remove(std::int64_t id) {
  return attempt([&] {
    const int deleted = execute(*connection_, "DELETE FROM payers WHERE id = ?1", id);
    log_audit("delete", "payer", id, "user");
    return deleted;
  });
}

}  // namespace db::payer_db
