#include "db/elnw_db.h"

namespace db::elnw_db {

Result<ElnwDb> ElnwDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    ElnwDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS elnw_nachweise (
    id TEXT PRIMARY KEY,
    patient_id INTEGER NOT NULL,
    period_from TEXT NOT NULL DEFAULT '',
    period_to TEXT NOT NULL DEFAULT '',
    service_summary TEXT NOT NULL DEFAULT '',
    document_hash TEXT NOT NULL DEFAULT '',
    patient_name TEXT NOT NULL DEFAULT '',
    patient_confirmed INTEGER NOT NULL DEFAULT 0,
    patient_confirmed_at TEXT NOT NULL DEFAULT '',
    patient_confirmation_method TEXT NOT NULL DEFAULT '',
    patient_consent_text TEXT NOT NULL DEFAULT '',
    signature_method TEXT NOT NULL DEFAULT '',
    signature_value TEXT NOT NULL DEFAULT '',
    signer_certificate TEXT,
    signed_at TEXT NOT NULL DEFAULT '',
    kim_message_id TEXT NOT NULL DEFAULT ''
);
CREATE INDEX IF NOT EXISTS idx_elnw_patient ON elnw_nachweise (patient_id);)");
    for (const std::string column : {"patient_confirmed_at", "patient_confirmation_method", "patient_consent_text"})
      add_missing_column(*store.connection_, "elnw_nachweise", column + " TEXT NOT NULL DEFAULT ''");
    return store;
  });
}

Result<> ElnwDb::save(const Elnw& proof) {
  return attempt([&] { execute_with(*connection_, replace_into("elnw_nachweise", columns_of<Elnw>()), proof); });
}

Result<std::optional<Elnw>> ElnwDb::get(const std::string& id) const {
  return attempt(
      [&] { return read_first<Elnw>(query(*connection_, "SELECT * FROM elnw_nachweise WHERE id = ?1", id)); });
}

Result<std::vector<Elnw>> ElnwDb::list_by_patient(std::int64_t patient_id) const {
  return attempt([&] {
    return read_all<Elnw>(query(*connection_,
                                "SELECT * FROM elnw_nachweise WHERE patient_id = ?1 ORDER BY period_from DESC, id DESC",
                                patient_id));
  });
}

}  // namespace db::elnw_db
