#include "db/deployment_db.h"

#include <fmt/format.h>

#include "db/rows.h"

namespace db::deployment_db {
namespace {

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS deployments (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    staff_id INTEGER NOT NULL,
    patient_id INTEGER NOT NULL,
    service_date TEXT NOT NULL,
    start_time TEXT NOT NULL,
    end_time TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'geplant',
    notes TEXT,
    travel_time_minutes INTEGER DEFAULT 0,
    break_time_minutes INTEGER DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    FOREIGN KEY (staff_id) REFERENCES staff(id),
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);
CREATE INDEX IF NOT EXISTS idx_deployments_date ON deployments(service_date);
CREATE INDEX IF NOT EXISTS idx_deployments_staff ON deployments(staff_id, service_date);
CREATE INDEX IF NOT EXISTS idx_deployments_patient ON deployments(patient_id);
CREATE INDEX IF NOT EXISTS idx_deployments_status ON deployments(status);)";

std::string select_where(const char* condition) {
  return fmt::format(R"(SELECT id, staff_id, patient_id, service_date, start_time, end_time, status,
      ifnull(notes, '') AS notes, travel_time_minutes, break_time_minutes, created_at, updated_at
      FROM deployments WHERE {} ORDER BY service_date, start_time, id)",
                     condition);
}

constexpr char select_rows[] = R"(SELECT d.id AS id, patient_id,
    p.first_name || ' ' || p.last_name AS patient_name, staff_id,
    ifnull(s.first_name || ' ' || s.last_name, 'Nicht zugewiesen') AS staff_name, service_date, start_time, end_time,
    ifnull(d.notes, '') AS notes, ifnull(CAST(travel_time_minutes AS INTEGER), 0) AS travel_time_minutes,
    ifnull(CAST(break_time_minutes AS INTEGER), 0) AS break_time_minutes, d.status AS status
    FROM deployments d JOIN patients p ON p.id = d.patient_id LEFT JOIN staff s ON s.id = d.staff_id )";

base::Failure changed_elsewhere() {
  return base::Failure({"Dieser Einsatz wurde inzwischen anderswo geändert. Bitte sehen Sie ihn sich noch einmal an."});
}

void expect_as_seen(SQLite::Database& connection, const DeploymentRow& seen) {
  SQLite::Statement stored =
      query(connection,
            "SELECT patient_id IS ?2 AND staff_id IS ?3 AND service_date IS ?4 AND start_time IS "
            "?5 AND end_time IS ?6 AND status IS ?7 FROM deployments WHERE id = ?1",
            seen.id, seen.patient_id, seen.staff_id, seen.service_date, seen.start_time, seen.end_time, seen.status);
  if (!stored.executeStep()) throw base::Failure({"Dieser Einsatz wurde inzwischen gelöscht."});
  if (!value_at<bool>(stored, 0)) throw changed_elsewhere();
}

// Once its day and its end are past.
bool is_over(const DeploymentRow& visit) {
  const base::dates::DateTime now = base::dates::now();
  if (visit.service_date >= base::dates::format(base::dates::day_of(now))) return false;
  const auto period = period_of(visit);
  return !period || period->end <= now;
}

// What becomes of a visit's status when it is planned otherwise.
std::string status_after_move(const DeploymentRow& visit, const DeploymentRow& moved) {
  const bool other_day = moved.service_date != visit.service_date, other_patient = moved.patient_id != visit.patient_id;
  if (visit.status == models::deployment::done) {
    // A day that cannot be read can still be mended.
    if (other_patient || (other_day && base::dates::parse_date(visit.service_date)))
      throw base::Failure(
          {"Dieser Einsatz ist erledigt und behält seinen Tag und Patienten. Bitte planen Sie einen neuen."});
    if (other_day) take(may_be_done(moved.service_date));
  }
  const bool anew = other_day || other_patient || moved.staff_id != visit.staff_id ||
                    moved.start_time != visit.start_time || moved.end_time != visit.end_time;
  return visit.status == models::deployment::cancelled && anew && !is_over(moved) ? models::deployment::planned
                                                                                  : visit.status;
}

// A visit that was done did not begin later than now. It was confirmed by mistake, or its new time is another's.
void expect_begun(const DeploymentRow& visit, const std::string& start) {
  if (visit.status == models::deployment::done && start != visit.start_time &&
      begins_much_later(visit.service_date, start, base::dates::now()))
    throw base::Failure(
        {fmt::format("Dieser Einsatz ist erledigt und kann nicht erst um {} Uhr beginnen. Bitte planen "
                     "Sie einen neuen, oder stellen Sie ihn zuerst auf „geplant“.",
                     start)});
}

// Who came and when is often corrected after the visit was confirmed. Its confirmation must not go on telling
// otherwise.
void correct_confirmation(SQLite::Database& connection, std::int64_t id) {
  execute(connection, R"(UPDATE visit_confirmations SET (staff_id, staff_name, start_time, end_time) = (
        SELECT staff_id, ifnull(first_name || ' ' || last_name, 'Nicht zugewiesen'), start_time, end_time
        FROM deployments d LEFT JOIN staff s ON s.id = d.staff_id WHERE d.id = ?1)
      WHERE deployment_id = ?1 AND (patient_id, visit_date) = (
        SELECT patient_id, service_date FROM deployments WHERE id = ?1))",
          id);
}

// The filter as a condition on its member ?1 and its moment ?2. A visit that ends before it starts ends on the next
// day. Until the morning, last evening's open visits may still have to be confirmed.
std::string passing(const Filter& filter) {
  const std::string condition = filter.staff_id ? "staff_id = ?1" : "?1 IS NULL";
  if (!filter.now) return condition + " AND ?2 IS NULL";
  return condition + R"( AND (service_date = date(?2) OR (service_date = date(?2, '-1 day')
      AND (end_time < start_time AND end_time > strftime('%H:%M', ?2)
        OR strftime('%H:%M', ?2) < '06:00' AND start_time >= '18:00' AND status NOT IN ('erledigt', 'storniert')))))";
}

// Only a file that was written without foreign keys has such visits. Leaping from patient to patient in the index finds
// that out in a fraction of the time that a look at every visit would take.
bool has_visits_without_patient(SQLite::Database& connection) {
  return query(connection, R"(WITH RECURSIVE visited(id) AS (
      SELECT min(patient_id) FROM deployments
      UNION ALL SELECT (SELECT min(patient_id) FROM deployments WHERE patient_id > visited.id)
      FROM visited WHERE id IS NOT NULL)
      SELECT 1 FROM visited WHERE id IS NOT NULL AND id NOT IN (SELECT id FROM patients))")
      .executeStep();
}

}  // namespace

Result<DeploymentDb> DeploymentDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    DeploymentDb store(take(open_connection(file)));
    store.connection_->exec(schema);
    add_missing_column(*store.connection_, "deployments", "travel_time_minutes INTEGER DEFAULT 0");
    add_missing_column(*store.connection_, "deployments", "break_time_minutes INTEGER DEFAULT 0");
    return store;
  });
}

Result<int> DeploymentDb::insert(const Deployment& deployment) {
  return attempt([&] {
    static const std::string sql = insert_into("deployments", columns_of<Deployment>({"id"}));
    return execute_with(*connection_, sql, deployment);
  });
}

Result<> DeploymentDb::save(const Deployment& deployment, const DeploymentRow& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    Deployment stamped = deployment;
    if (deployment.id != 0) {
      expect_unchanged(take(row_of(deployment.id)), read);
      stamped.status = status_after_move(read, {.patient_id = deployment.patient_id,
                                                .staff_id = deployment.staff_id,
                                                .service_date = base::dates::format(deployment.service_date),
                                                .start_time = deployment.start_time,
                                                .end_time = deployment.end_time});
      expect_begun(read, deployment.start_time);
    }
    stamped.created_at = stamped.updated_at = base::dates::now();
    const std::string change = update_by_id("deployments", columns_of<Deployment>({"id", "created_at"}));
    stamped.id == 0 ? take(insert(stamped)) : execute_with(*connection_, change, stamped);
    correct_confirmation(*connection_, stamped.id);
    unless_changed.commit();
  });
}

Result<> DeploymentDb::expect_status(const DeploymentRow& seen) const {
  return attempt([&] {
    const auto stored = take(row_of(seen.id));
    if (stored && stored->status != seen.status) throw changed_elsewhere();
  });
}

Result<> DeploymentDb::change(const DeploymentRow& seen, const std::function<void()>& write) {
  return attempt([&] {
    Transaction as_seen(*connection_);
    expect_as_seen(*connection_, seen);
    write();
    as_seen.commit();
  });
}

Result<> DeploymentDb::set_status(const DeploymentRow& seen, const std::string& status) {
  return (status == models::deployment::done ? may_be_done(seen.service_date) : Result<>()).and_then([&] {
    return change(seen,
                  [&] { execute(*connection_, "UPDATE deployments SET status = ?2 WHERE id = ?1", seen.id, status); });
  });
}

Result<> DeploymentDb::move_to_date(const DeploymentRow& seen, const std::string& day) {
  return change(seen, [&] {
    DeploymentRow moved = seen;
    moved.service_date = day;
    execute(*connection_,
            "UPDATE deployments SET service_date = ?2, status = ?3, updated_at = datetime('now') WHERE id = ?1",
            seen.id, day, status_after_move(seen, moved));
  });
}

Result<> DeploymentDb::swap_times(const DeploymentRow& one, const DeploymentRow& other) {
  return attempt([&] {
    const auto give = [&](const DeploymentRow& visit, const DeploymentRow& times) {
      expect_begun(visit, times.start_time);
      execute(*connection_,
              "UPDATE deployments SET start_time = ?1, end_time = ?2, updated_at = datetime('now') WHERE id = ?3",
              times.start_time, times.end_time, visit.id);
      correct_confirmation(*connection_, visit.id);
    };
    Transaction both(*connection_);
    for (const DeploymentRow& visit : {one, other}) expect_as_seen(*connection_, visit);
    give(one, other);
    give(other, one);
    both.commit();
  });
}

Result<> DeploymentDb::remove(const DeploymentRow& seen) {
  return change(seen, [&] {
    remove_withdrawn_confirmations(*connection_, "id", seen.id);
    execute(*connection_, "DELETE FROM deployments WHERE id = ?1", seen.id);
  });
}

Result<std::vector<Deployment>> DeploymentDb::get_all() const {
  return attempt([&] { return read_all<Deployment>(query(*connection_, select_where("TRUE"))); });
}

Result<std::vector<Deployment>> DeploymentDb::get_for_date(base::dates::Date day) const {
  return attempt([&] { return read_all<Deployment>(query(*connection_, select_where("service_date = ?1"), day)); });
}

Result<std::vector<Deployment>> DeploymentDb::get_for_staff(std::int64_t staff_id) const {
  return attempt([&] { return read_all<Deployment>(query(*connection_, select_where("staff_id = ?1"), staff_id)); });
}

Result<std::vector<std::int64_t>> DeploymentDb::visited_patients() const {
  return attempt([&] { return read_ids(query(*connection_, "SELECT DISTINCT patient_id FROM deployments")); });
}

Result<std::vector<DayCount>> DeploymentDb::count_per_day(base::dates::Date first, base::dates::Date last) const {
  return attempt([&] {
    return read_all<DayCount>(query(*connection_,
                                    "SELECT service_date AS day, count(*) AS count FROM deployments "
                                    "WHERE service_date BETWEEN ?1 AND ?2 GROUP BY service_date",
                                    first, last));
  });
}

Result<Overview> DeploymentDb::overview(const Filter& filter) const {
  return attempt([&] {
    const SQLite::Transaction one_moment(*connection_);
    // Without the patients, each question below is answered from one index alone.
    const char* const listed = has_visits_without_patient(*connection_)
                                   ? "(SELECT * FROM deployments WHERE patient_id IN (SELECT id FROM patients))"
                                   : "deployments";
    const auto count = [&](const char* condition, const auto&... values) {
      SQLite::Statement row =
          query(*connection_, fmt::format("SELECT count(*) FROM {} {}", listed, condition), values...);
      row.executeStep();
      return value_at<std::int64_t>(row, 0);
    };
    Overview overview{.done = count("WHERE status = ?1", models::deployment::done),
                      .cancelled = count("WHERE status = ?1", models::deployment::cancelled)};
    overview.planned = count("") - overview.done - overview.cancelled;

    overview.days = read_all<DayCount>(
        query(*connection_,
              fmt::format("SELECT service_date AS day, count(*) AS count FROM {} WHERE {} GROUP BY service_date "
                          "ORDER BY service_date",
                          listed, passing(filter)),
              filter.staff_id, filter.now));
    return overview;
  });
}

Result<std::optional<DeploymentRow>> DeploymentDb::row_of(std::int64_t id) const {
  return attempt(
      [&] { return read_first<DeploymentRow>(query(*connection_, std::string(select_rows) + "WHERE d.id = ?1", id)); });
}

Result<std::vector<DeploymentRow>> DeploymentDb::rows_of(const std::string& day, const Filter& filter) const {
  return attempt([&] {
    return read_all<DeploymentRow>(
        query(*connection_,
              fmt::format("{} WHERE service_date = ?3 AND {} ORDER BY start_time, d.id", select_rows, passing(filter)),
              filter.staff_id, filter.now, day));
  });
}

void remove_withdrawn_confirmations(SQLite::Database& connection, const char* column, std::int64_t value) {
  execute(
      connection,
      fmt::format(R"(DELETE FROM visit_confirmations WHERE deployment_id IN (SELECT id FROM deployments WHERE {} = ?1)
              AND (patient_id, visit_date, ?2) <> (SELECT patient_id, service_date, status FROM deployments
                WHERE id = deployment_id))",
                  column),
      value, models::deployment::done);
}

std::optional<Period> period_of(const DeploymentRow& visit) {
  const auto day = base::dates::parse_date(visit.service_date);
  const auto start = base::dates::parse_time(visit.start_time), end = base::dates::parse_time(visit.end_time);
  if (!day || !start || !end) return {};
  const date::local_days midnight(*day);
  return Period{midnight + start->since_midnight, midnight + date::days(*end < *start ? 1 : 0) + end->since_midnight};
}

Result<> may_be_done(const std::string& day) {
  const auto date = base::dates::parse_date(day);
  if (!date || *date <= base::dates::today()) return {};
  return base::fail(fmt::format("Dieser Einsatz ist erst am {}.", day));
}

bool begins_much_later(const std::string& day, const std::string& start, base::dates::DateTime now) {
  const auto date = base::dates::parse_date(day);
  const auto time = base::dates::parse_time(start);
  return date && time && *date == base::dates::day_of(now) &&
         date::local_days(*date) + time->since_midnight > now + std::chrono::hours(1);
}

Result<> mark_deployment_done(SQLite::Database& connection, const DeploymentRow& seen) {
  return attempt([&] {
    take(may_be_done(seen.service_date));
    expect_as_seen(connection, seen);
    execute(connection, "UPDATE deployments SET status = ?1, updated_at = datetime('now') WHERE id = ?2",
            models::deployment::done, seen.id);
  });
}

}  // namespace db::deployment_db
