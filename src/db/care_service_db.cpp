#include "db/care_service_db.h"

#include <fmt/format.h>

#include "base/text.h"
#include "db/billed.h"
#include "db/rows.h"
#include "models/service_catalog.h"

using models::billing_category::BillingCategory;

namespace db::care_service_db {
namespace {

// The record has fields that the table does not have yet.
constexpr char select_services[] = R"(SELECT id, patient_id, service_date, service_type, duration_minutes, performed_by,
    ifnull(description, '') AS description, 'confirmed' AS status, created_at, updated_at,
    CASE typeof(billing_category) WHEN 'text' THEN billing_category ELSE 'Privat' END AS billing_category,
    NULL AS note, NULL AS category, NULL AS unit, NULL AS staff_id FROM care_services )";

// Each has an index of its own, so that no run looks at a million services. SQLite takes it for the very same words.
constexpr char has_no_page[] = "billing_category NOT IN ('SGB V', 'SGB XI', 'Privat', 'private')";
constexpr char is_private[] = "ifnull(billing_category, 'Privat') IN ('Privat', 'private')";

Kind find_kind(SQLite::Database& connection, const std::string& typed, const char* among) {
  const std::string privately = as_str(BillingCategory::Privat);
  SQLite::Statement types(connection, fmt::format("SELECT name, category FROM service_types {}", among));
  while (types.executeStep()) {
    const auto name = value_at<std::string>(types, 0);
    if (!base::text::same_words(name, typed)) continue;
    const auto category = value_at<std::string>(types, 1);
    return {.service_type = name,
            .billing_category = models::service_catalog::category_of_services(category),
            .for_every_payer = category == models::service_catalog::every_category};
  }
  return {typed, privately, query(connection, "SELECT 1 FROM service_types").executeStep()};
}

// Older services get the category of their type: as private ones, the patients would be billed for them.
void add_billing_category(SQLite::Database& connection) {
  if (has_column(connection, "care_services", "billing_category")) return;
  Transaction whole(connection);
  add_missing_column(connection, "care_services", "billing_category TEXT DEFAULT 'Privat'");
  if (has_table(connection, "service_types"))
    for (const std::string& name : read_rows(query(connection, "SELECT DISTINCT service_type FROM care_services"),
                                             [](const auto& row) { return value_at<std::string>(row, 0); }))
      execute(connection, "UPDATE care_services SET billing_category = ?1 WHERE service_type = ?2",
              find_kind(connection, name, "ORDER BY active DESC, id").billing_category, name);
  whole.commit();
}

}  // namespace

Result<CareServiceDb> CareServiceDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    CareServiceDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS care_services (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    service_type TEXT NOT NULL,
    service_date TEXT NOT NULL,
    duration_minutes INTEGER NOT NULL,
    performed_by TEXT NOT NULL,
    description TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    billing_category TEXT DEFAULT 'Privat',
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);)");
    add_billing_category(*store.connection_);
    store.connection_->exec(
        "CREATE INDEX IF NOT EXISTS idx_care_services_patient_date ON care_services (patient_id, service_date)");
    store.connection_->exec(
        fmt::format("CREATE INDEX IF NOT EXISTS care_services_without_page "
                    "ON care_services (billing_category, service_date) WHERE {}",
                    has_no_page));
    store.connection_->exec(
        fmt::format("CREATE INDEX IF NOT EXISTS care_services_private "
                    "ON care_services (service_type, service_date, billing_category) WHERE {}",
                    is_private));
    return store;
  });
}

Result<int> CareServiceDb::add(std::int64_t patient_id, base::dates::Date service_date, const std::string& service_type,
                               const std::string& description, std::int32_t minutes) {
  return add_care_service(*connection_, patient_id, service_date, service_type, description, minutes);
}

Result<Kind> CareServiceDb::kind_of(const std::string& typed) const {
  return care_service_db::kind_of(*connection_, typed);
}

Result<std::vector<CareService>> CareServiceDb::get_by_patient(std::int64_t patient_id) const {
  return attempt([&] {
    return read_all<CareService>(query(
        *connection_, std::string(select_services) + "WHERE patient_id = ?1 ORDER BY service_date, id", patient_id));
  });
}

Result<std::vector<CareService>> CareServiceDb::get_between(base::dates::Date start, base::dates::Date end) const {
  return attempt([&] {
    return read_all<CareService>(
        query(*connection_,
              std::string(select_services) +
                  "WHERE service_date >= ?1 AND service_date < ?2 OR service_date IS NOT date(service_date) "
                  "ORDER BY service_date, id",
              start, end));
  });
}

Result<std::unordered_set<std::int64_t>> CareServiceDb::get_billed_between(base::dates::Date start,
                                                                           base::dates::Date end) const {
  return attempt([&] {
    SQLite::Statement row =
        query(*connection_,
              fmt::format("SELECT id FROM care_services WHERE service_date >= ?1 AND service_date < ?2 AND {}",
                          billed::service_is_billed),
              start, end);
    std::unordered_set<std::int64_t> ids;
    while (row.executeStep()) ids.insert(value_at<std::int64_t>(row, 0));
    return ids;
  });
}

Result<> CareServiceDb::for_each_unbilled_before(const std::string& category, base::dates::Date day,
                                                 const VisitDay& visit) const {
  return for_each_day(fmt::format("service_date < ?1 AND NOT {}", billed::service_is_billed), category, day, visit);
}

Result<> CareServiceDb::for_each_after(const std::string& category, base::dates::Date day,
                                       const VisitDay& visit) const {
  return for_each_day("service_date > ?1", category, day, visit);
}

Result<> CareServiceDb::for_each_day(const std::string& condition, const std::string& category, base::dates::Date day,
                                     const VisitDay& visit) const {
  return attempt([&] {
    const bool privately = category == as_str(BillingCategory::Privat);
    SQLite::Statement row = query(*connection_,
                                  fmt::format("SELECT patient_id, service_date FROM care_services "
                                              "WHERE {} AND ifnull(billing_category, 'Privat') IN (?2, ?3)",
                                              condition),
                                  day, category, privately ? private_before : category);
    while (row.executeStep()) visit(value_at<std::int64_t>(row, 0), value_at<std::string>(row, 1));
  });
}

Result<CareServiceDb::Numbers> CareServiceDb::count_without_page(base::dates::Date day) const {
  return count_unbilled("billing_category", has_no_page, day);
}

Result<CareServiceDb::Numbers> CareServiceDb::count_without_type(base::dates::Date day) const {
  return count_unbilled("service_type",
                        fmt::format("{} AND service_type NOT IN (SELECT name FROM service_types)", is_private), day);
}

Result<CareServiceDb::Numbers> CareServiceDb::count_unbilled(const char* by, const std::string& condition,
                                                             base::dates::Date day) const {
  return attempt([&] {
    SQLite::Statement row =
        query(*connection_,
              fmt::format("SELECT {0}, count(*) FROM care_services "
                          "WHERE {1} AND service_date < ?1 AND NOT {2} GROUP BY {0} ORDER BY 2 DESC, 1",
                          by, condition, billed::service_is_billed),
              day);
    Numbers numbers;
    while (row.executeStep()) numbers.emplace_back(value_at<std::string>(row, 0), value_at<std::int64_t>(row, 1));
    return numbers;
  });
}

Result<LatestServices> CareServiceDb::get_latest_for_patient(std::int64_t patient_id, std::int64_t limit) const {
  return attempt([&] {
    const std::string sql =
        std::string(select_services) + "WHERE patient_id = ?1 ORDER BY service_date DESC, id DESC LIMIT ?2";
    SQLite::Statement count =
        query(*connection_, "SELECT count(*) FROM care_services WHERE patient_id = ?1", patient_id);
    count.executeStep();
    return LatestServices{read_all<CareService>(query(*connection_, sql, patient_id, limit)),
                          value_at<std::int64_t>(count, 0)};
  });
}

Result<> CareServiceDb::for_each_in_period(const std::string& from, const std::string& to,
                                           const std::function<void(ListedService)>& visit,
                                           const base::Progress& progress) const {
  return attempt([&] {
    SQLite::Statement count =
        query(*connection_, "SELECT count(*) FROM care_services WHERE service_date BETWEEN ?1 AND ?2", from, to);
    count.executeStep();
    const auto total = value_at<std::size_t>(count, 0);
    SQLite::Statement row = query(*connection_, R"(SELECT cs.service_date,
    ifnull(p.first_name || ' ' || p.last_name, 'Unbekannt'), cs.service_type, ifnull(cs.description, ''),
    cs.duration_minutes, ifnull(cs.billing_category, ''), cs.patient_id
    FROM care_services cs LEFT JOIN patients p ON p.id = cs.patient_id
    WHERE cs.service_date BETWEEN ?1 AND ?2 ORDER BY cs.service_date, cs.id)",
                                  from, to);
    const auto text = [&](int column) { return value_at<std::string>(row, column); };
    for (std::size_t done = 0; row.executeStep(); progress.report(++done, total)) {
      if (progress.stopped()) throw base::Failure({"Abgebrochen"});
      visit({text(0), text(1), text(2), text(3), value_at<std::int64_t>(row, 4), text(5),
             value_at<std::int64_t>(row, 6)});
    }
  });
}

Result<Kind> kind_of(SQLite::Database& connection, const std::string& typed) {
  return attempt([&] { return find_kind(connection, typed, "WHERE active = 1 ORDER BY id"); });
}

Result<int> add_care_service(SQLite::Database& connection, std::int64_t patient_id, base::dates::Date service_date,
                             const std::string& service_type, const std::string& description, std::int32_t minutes) {
  return attempt([&] {
    const Kind kind = take(kind_of(connection, service_type));
    return execute(connection,
                   "INSERT INTO care_services (patient_id, service_type, service_date, duration_minutes, performed_by, "
                   "description, created_at, updated_at, billing_category) "
                   "VALUES (?1, ?2, ?3, ?4, 'Unassigned', ?5, ?6, ?6, ?7)",
                   patient_id, kind.service_type, service_date, minutes, description, base::dates::now(),
                   kind.billing_category);
  });
}

}  // namespace db::care_service_db
