#include "db/ti_db.h"

#include "base/text.h"
#include "db/with_store.h"

namespace db::ti_db {

Result<TiDb> TiDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    TiDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS ti_config (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    institution_id TEXT NOT NULL DEFAULT '',
    workplace_id TEXT NOT NULL DEFAULT '',
    telematik_id TEXT NOT NULL DEFAULT '',
    kim_endpoint TEXT NOT NULL DEFAULT '',
    use_mock INTEGER NOT NULL DEFAULT 1
);
CREATE TABLE IF NOT EXISTS vsdm_cache (
    insurance_id TEXT PRIMARY KEY,
    insurance_name TEXT NOT NULL DEFAULT '',
    insurance_company_id TEXT NOT NULL DEFAULT '',
    patient_name TEXT NOT NULL DEFAULT '',
    birth_date TEXT NOT NULL DEFAULT '',
    status TEXT NOT NULL DEFAULT '',
    valid_from TEXT NOT NULL DEFAULT '',
    valid_until TEXT NOT NULL DEFAULT '',
    cost_unit TEXT NOT NULL DEFAULT '',
    care_level TEXT NOT NULL DEFAULT '',
    deductible TEXT NOT NULL DEFAULT '',
    queried_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS ti_request_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    request_type TEXT NOT NULL,
    patient_id INTEGER,
    request_data TEXT NOT NULL DEFAULT '',
    response_data TEXT NOT NULL DEFAULT '',
    success INTEGER NOT NULL DEFAULT 1,
    error_message TEXT NOT NULL DEFAULT '',
    timestamp TEXT NOT NULL
);)");
    // Asked first, since even an ignored insert waits for the write lock.
    const bool seeded = query(*store.connection_, "SELECT 1 FROM ti_config").executeStep();
    if (!seeded) execute(*store.connection_, "INSERT OR IGNORE INTO ti_config (id) VALUES (1)");
    return store;
  });
}

Result<TiConfig> TiDb::get_config() const {
  return attempt([&] {
    const auto config = read_first<TiConfig>(query(*connection_, "SELECT * FROM ti_config WHERE id = 1"));
    if (!config) throw base::Failure({"Keine Konfiguration gespeichert"});
    return *config;
  });
}

Result<> TiDb::save_config(const TiConfig& config, const TiConfig& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    // One that cannot be read can still be replaced.
    if (const auto stored = get_config()) expect_unchanged(std::optional(*stored), read);
    execute_with(*connection_,
                 "UPDATE ti_config SET institution_id = :institution_id, workplace_id = :workplace_id, "
                 "telematik_id = :telematik_id, kim_endpoint = :kim_endpoint, use_mock = :use_mock WHERE id = 1",
                 config);
    unless_changed.commit();
  });
}

Result<std::optional<VsdmData>> TiDb::get_vsdm_cache(const std::string& insurance_id) const {
  if (base::text::trim(insurance_id).empty()) return std::nullopt;
  return attempt([&]() -> std::optional<VsdmData> {
    SQLite::Statement row = query(*connection_, "SELECT * FROM vsdm_cache WHERE insurance_id = ?1", insurance_id);
    if (!row.executeStep()) return std::nullopt;
    VsdmData data;
    base::for_each_field<VsdmData>([&](const auto& field) {
      if constexpr (std::is_assignable_v<decltype(data.*field.member), std::string>)
        data.*field.member = value_at<std::string>(row, column_named(row, field.name));
    });
    // A time that cannot be read makes the data very old; it does not hide them.
    data.queried_at = readable_value_at<base::dates::DateTime>(row, column_named(row, "queried_at"))
                          .value_or(base::dates::DateTime());
    return data;
  });
}

Result<> TiDb::save_vsdm_cache(VsdmData data) {
  if (base::text::trim(data.insurance_id).empty()) return {};
  data.queried_at = base::dates::now();
  return attempt([&] { execute_with(*connection_, replace_into("vsdm_cache", columns_of<VsdmData>()), data); });
}

Result<std::int64_t> TiDb::log_request(const std::string& request_type, std::optional<std::int64_t> patient_id,
                                       const std::string& request_data, const std::string& response_data, bool success,
                                       const std::string& error_message) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO ti_request_log (request_type, patient_id, request_data, response_data, success, "
            "error_message, timestamp) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
            request_type, patient_id, request_data, response_data, success, error_message, base::dates::now());
    return connection_->getLastInsertRowid();
  });
}

void log(const std::string& request_type, std::optional<std::int64_t> patient_id, const std::string& request_data,
         const std::string& response_data, bool success, const std::string& error_message) {
  static_cast<void>(
      with_store(&TiDb::log_request, request_type, patient_id, request_data, response_data, success, error_message));
}

}  // namespace db::ti_db
