#include "db/care_plan_db.h"

#include "db/rows.h"

using base::dates::Date;
using base::dates::today;

namespace db::care_plan_db {
namespace {

constexpr char select_entries[] =
    "SELECT id, patient_id, dimension, goal, measures, responsible_staff, target_date, status, created_at, updated_at "
    "FROM care_plan_entries ";

CarePlanEntry row_to_entry(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::int64_t>(row, 1),
          .dimension = value_at<models::care_plan::SisDimensionKey>(row, 2),
          .goal = value_at<std::string>(row, 3),
          .measures = value_at<std::string>(row, 4),
          .responsible_staff = value_at<std::optional<std::string>>(row, 5),
          .target_date = readable_value_at<Date>(row, 6),
          .status = value_at<CarePlanEntryStatus>(row, 7),
          .created_at = value_at<std::string>(row, 8),
          .updated_at = value_at<std::string>(row, 9)};
}

CarePlanReview row_to_review(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::int64_t>(row, 1),
          .review_date = value_or(row, 2, today()),
          .reviewed_by = value_at<std::string>(row, 3),
          .notes = value_at<std::string>(row, 4)};
}

}  // namespace

Result<CarePlanDb> CarePlanDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    CarePlanDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS care_plans (
    patient_id INTEGER PRIMARY KEY,
    period_start TEXT NOT NULL,
    last_review TEXT,
    patient_involved INTEGER NOT NULL DEFAULT 0,
    situation TEXT NOT NULL DEFAULT ''
);
CREATE TABLE IF NOT EXISTS care_plan_entries (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    dimension TEXT NOT NULL,
    goal TEXT NOT NULL,
    measures TEXT NOT NULL DEFAULT '',
    responsible_staff TEXT,
    target_date TEXT,
    status TEXT NOT NULL DEFAULT 'offen',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE INDEX IF NOT EXISTS idx_cpe_patient ON care_plan_entries(patient_id);
CREATE TABLE IF NOT EXISTS care_plan_reviews (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    review_date TEXT NOT NULL,
    reviewed_by TEXT NOT NULL DEFAULT '',
    notes TEXT NOT NULL DEFAULT ''
);
CREATE INDEX IF NOT EXISTS idx_cpr_patient ON care_plan_reviews(patient_id);)");
    return store;
  });
}

Result<CarePlan> CarePlanDb::get_plan(std::int64_t patient_id) const {
  return attempt([&] {
    SQLite::Statement row =
        query(*connection_,
              "SELECT period_start, last_review, patient_involved, situation FROM care_plans WHERE patient_id = ?1",
              patient_id);
    if (!row.executeStep()) {
      CarePlan plan = CarePlan::default_for_patient(patient_id);
      SQLite::Statement oldest =
          query(*connection_, "SELECT min(date(created_at, 'localtime')) FROM care_plan_entries WHERE patient_id = ?1",
                patient_id);
      oldest.executeStep();
      plan.period_start = value_or(oldest, 0, plan.period_start);
      return plan;
    }
    return CarePlan{.patient_id = patient_id,
                    .period_start = value_or(row, 0, today()),
                    .last_review = readable_value_at<Date>(row, 1),
                    .patient_involved = value_at<bool>(row, 2),
                    .situation = value_at<std::string>(row, 3)};
  });
}

Result<> CarePlanDb::save_plan(const CarePlan& plan) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO care_plans (patient_id, period_start, last_review, patient_involved, situation) "
            "VALUES (?1, ?2, ?3, ?4, ?5) ON CONFLICT(patient_id) DO UPDATE "
            "SET period_start = ?2, last_review = ?3, patient_involved = ?4, situation = ?5",
            plan.patient_id, plan.period_start, plan.last_review, plan.patient_involved, plan.situation);
  });
}

Result<> CarePlanDb::describe_plan(CarePlan read, const std::string& situation, bool patient_involved) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    expect_unchanged(std::optional(take(get_plan(read.patient_id))), read);
    read.situation = situation;
    read.patient_involved = patient_involved;
    take(save_plan(read));
    unless_changed.commit();
  });
}

Result<std::optional<CarePlanEntry>> CarePlanDb::get_entry(std::int64_t id) const {
  return attempt(
      [&] { return read_row(query(*connection_, std::string(select_entries) + "WHERE id = ?1", id), row_to_entry); });
}

Result<std::vector<CarePlanEntry>> CarePlanDb::get_entries(std::int64_t patient_id) const {
  return attempt([&] {
    const std::string sql = std::string(select_entries) + "WHERE patient_id = ?1 ORDER BY dimension, id";
    return read_rows(query(*connection_, sql, patient_id), row_to_entry);
  });
}

Result<std::int64_t> CarePlanDb::insert_entry(const CarePlanEntry& entry) {
  return attempt([&] {
    Transaction together(*connection_);
    execute(*connection_,
            "INSERT INTO care_plan_entries (patient_id, dimension, goal, measures, responsible_staff, target_date, "
            "status) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
            entry.patient_id, entry.dimension, entry.goal, entry.measures, entry.responsible_staff, entry.target_date,
            entry.status);
    const std::int64_t id = connection_->getLastInsertRowid();
    execute(*connection_,
            "INSERT INTO care_plans (patient_id, period_start) VALUES (?1, ?2) ON CONFLICT(patient_id) DO NOTHING",
            entry.patient_id, take(get_plan(entry.patient_id)).period_start);
    together.commit();
    return id;
  });
}

Result<> CarePlanDb::update_entry(const CarePlanEntry& entry, const CarePlanEntry& read) {
  return attempt([&] {
    Transaction unless_changed(*connection_);
    expect_unchanged(take(get_entry(entry.id)), read);
    execute(*connection_,
            "UPDATE care_plan_entries SET dimension = ?1, goal = ?2, measures = ?3, responsible_staff = ?4, "
            "target_date = ?5, status = ?6, updated_at = datetime('now') WHERE id = ?7",
            entry.dimension, entry.goal, entry.measures, entry.responsible_staff, entry.target_date, entry.status,
            entry.id);
    unless_changed.commit();
  });
}

Result<> CarePlanDb::set_entry_status(const CarePlanEntry& read, CarePlanEntryStatus status) {
  CarePlanEntry entry = read;
  entry.status = status;
  return update_entry(entry, read);
}

Result<> CarePlanDb::delete_entry(std::int64_t id) {
  return attempt([&] { execute(*connection_, "DELETE FROM care_plan_entries WHERE id = ?1", id); });
}

Result<std::vector<CarePlanReview>> CarePlanDb::get_reviews(std::int64_t patient_id) const {
  return attempt([&] {
    return read_rows(query(*connection_,
                           "SELECT id, patient_id, review_date, reviewed_by, notes FROM care_plan_reviews "
                           "WHERE patient_id = ?1 ORDER BY review_date DESC, id DESC",
                           patient_id),
                     row_to_review);
  });
}

Result<std::int64_t> CarePlanDb::add_review(const CarePlanReview& review) {
  if (review.review_date > today()) return base::fail("Das Datum der Überprüfung liegt in der Zukunft.");
  return attempt([&] {
    Transaction together(*connection_);
    const Date period_start = take(get_plan(review.patient_id)).period_start;
    execute(*connection_,
            "INSERT INTO care_plan_reviews (patient_id, review_date, reviewed_by, notes) VALUES (?1, ?2, ?3, ?4)",
            review.patient_id, review.review_date, review.reviewed_by, review.notes);
    const std::int64_t id = connection_->getLastInsertRowid();
    execute(*connection_,
            "INSERT INTO care_plans (patient_id, period_start, last_review) VALUES (?1, ?4, ?3) "
            "ON CONFLICT(patient_id) DO UPDATE SET last_review = ?3 "
            "WHERE last_review IS NULL OR last_review < ?3 OR last_review > ?2",
            review.patient_id, today(), review.review_date, period_start);
    together.commit();
    return id;
  });
}

}  // namespace db::care_plan_db
