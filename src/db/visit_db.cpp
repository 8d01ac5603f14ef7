#include "db/visit_db.h"

#include <fmt/format.h>

#include "base/log.h"
#include "db/deployment_db.h"

namespace db::visit_db {
namespace {

constexpr char table[] = "visit_confirmations";
constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS visit_confirmations (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    deployment_id INTEGER,
    patient_id INTEGER NOT NULL,
    patient_name TEXT NOT NULL DEFAULT '',
    staff_id INTEGER,
    staff_name TEXT NOT NULL DEFAULT '',
    visit_date TEXT NOT NULL,
    start_time TEXT NOT NULL DEFAULT '',
    end_time TEXT NOT NULL DEFAULT '',
    confirmed_by TEXT NOT NULL DEFAULT '',
    notes TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now','localtime'))
);
CREATE INDEX IF NOT EXISTS idx_visit_confirmations_deployment ON visit_confirmations(deployment_id);
CREATE INDEX IF NOT EXISTS idx_visit_confirmations_patient ON visit_confirmations(patient_id);
CREATE INDEX IF NOT EXISTS idx_visit_confirmations_date ON visit_confirmations(visit_date);)";

// What somebody confirmed by mistake, and then set back, cancelled or moved, did not take place.
std::string that_hold(const char* condition) {
  return fmt::format(R"({} AND NOT EXISTS (SELECT 1 FROM deployments d WHERE d.id = deployment_id AND
      (d.status <> 'erledigt' OR d.service_date <> visit_date OR d.patient_id <> visit_confirmations.patient_id)))",
                     condition);
}

std::optional<VisitConfirmation> find(SQLite::Database& connection, std::optional<std::int64_t> deployment_id) {
  return read_first<VisitConfirmation>(
      query(connection, "SELECT * FROM visit_confirmations WHERE deployment_id = ?1", deployment_id));
}

void write(SQLite::Database& connection, VisitConfirmation visit, const std::optional<VisitConfirmation>& read) {
  const auto columns = columns_of<VisitConfirmation>({"id", "created_at"});
  if (find(connection, visit.deployment_id) != read) throw base::Failure({changed_meanwhile});
  if (read) visit.id = read->id;
  execute_with(connection, read ? update_by_id(table, columns) : insert_into(table, columns), visit);
}

}  // namespace

Result<VisitDb> VisitDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    VisitDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    base::log::information("[VISIT] visit_confirmations table ready");
    return store;
  });
}

Result<> VisitDb::confirm(const VisitConfirmation& visit, const std::optional<VisitConfirmation>& read,
                          const std::string& status) {
  return attempt([&] {
    Transaction both(*connection_);
    write(*connection_, visit, read);
    if (visit.deployment_id)
      take(deployment_db::mark_deployment_done(*connection_, {.id = *visit.deployment_id,
                                                              .patient_id = visit.patient_id,
                                                              .staff_id = visit.staff_id,
                                                              .service_date = visit.visit_date,
                                                              .start_time = visit.start_time,
                                                              .end_time = visit.end_time,
                                                              .status = status}));
    both.commit();
    fmt::print(stderr, "[VISIT] Besuch bestätigt für Patient {}\n", visit.patient_id);
  });
}

Result<std::optional<VisitConfirmation>> VisitDb::confirmation_of(std::int64_t deployment_id) const {
  return attempt([&] { return find(*connection_, deployment_id); });
}

Result<std::vector<VisitConfirmation>> VisitDb::get_visits_for_patient(std::int64_t patient_id) const {
  return attempt([&] {
    return read_all<VisitConfirmation>(
        query(*connection_,
              fmt::format("SELECT * FROM visit_confirmations WHERE {} ORDER BY visit_date DESC, start_time DESC",
                          that_hold("patient_id = ?1")),
              patient_id));
  });
}

Result<std::vector<VisitConfirmation>> VisitDb::get_visits_for_date(const std::string& day) const {
  return attempt([&] {
    return read_all<VisitConfirmation>(query(
        *connection_,
        fmt::format("SELECT * FROM visit_confirmations WHERE {} ORDER BY start_time", that_hold("visit_date = ?1")),
        day));
  });
}

Result<std::vector<DayCount>> VisitDb::count_per_day(base::dates::Date first, base::dates::Date last) const {
  return attempt([&] {
    return read_all<DayCount>(query(*connection_,
                                    fmt::format("SELECT visit_date AS day, count(*) AS count FROM "
                                                "visit_confirmations WHERE {} GROUP BY visit_date",
                                                that_hold("visit_date BETWEEN ?1 AND ?2")),
                                    first, last));
  });
}

}  // namespace db::visit_db
