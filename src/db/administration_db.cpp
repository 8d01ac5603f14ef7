#include "db/administration_db.h"

#include <algorithm>

#include "base/text.h"
#include "db/rows.h"

namespace db::administration_db {
namespace {

using models::administration::AdministrationStatus;
using models::administration::Moment;

// "2024-03-01 08:30:15.125": an instant's form, without its letters.
std::string stored(Moment moment) {
  return base::text::replace_all(base::dates::format(base::dates::Instant(moment.time_since_epoch()), ""), "T", " ");
}

}  // namespace

Result<AdministrationDb> AdministrationDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    AdministrationDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS medication_administrations (
                id INTEGER PRIMARY KEY AUTOINCREMENT,
                medication_id INTEGER NOT NULL,
                patient_id INTEGER NOT NULL,
                administered_at TEXT NOT NULL,
                administered_by TEXT NOT NULL,
                status TEXT NOT NULL,
                notes TEXT,
                FOREIGN KEY(medication_id) REFERENCES medications(id),
                FOREIGN KEY(patient_id) REFERENCES patients(id)
            );
            CREATE INDEX IF NOT EXISTS idx_administrations_patient
                ON medication_administrations(patient_id, administered_at);
            CREATE INDEX IF NOT EXISTS idx_administrations_medicine_time
                ON medication_administrations(medication_id, administered_at);)");
    return store;
  });
}

Result<std::int64_t> AdministrationDb::insert(const MedicationAdministration& administration,
                                              const std::function<Result<>(const Doses&)>& test) {
  return attempt([&] {
    Transaction unless_refused(*connection_);
    const auto day_before = base::dates::days_after(base::dates::day_of(administration.administered_at), -1);
    if (test) take(test(take(get_given(administration.medication_id, day_before))));
    execute(*connection_,
            "INSERT INTO medication_administrations (medication_id, patient_id, administered_at, administered_by, "
            "status, notes) VALUES (?1, ?2, ?3, ?4, ?5, ?6)",
            administration.medication_id, administration.patient_id, stored(administration.administered_at),
            administration.administered_by, administration.status, administration.notes);
    const std::int64_t id = connection_->getLastInsertRowid();
    unless_refused.commit();
    return id;
  });
}

Result<AdministrationDb::Doses> AdministrationDb::get_given(std::int64_t medication_id, base::dates::Date since) const {
  return attempt([&] {
    // A status that nobody knows counts as given, as everywhere.
    const std::string given =
        "FROM medication_administrations WHERE medication_id = ?1 AND status NOT IN ('Refused', 'Omitted', 'Delayed')";
    // Other programs may write "30.11.2026", which stands before or behind all years of this form.
    const std::string last = "SELECT max(administered_at) " + given + " AND administered_at BETWEEN '2000' AND '21'";
    const std::string sql = "SELECT id, medication_id, patient_id, administered_at, administered_by, status, notes " +
                            given + " AND administered_at ";
    Doses doses;
    for (auto rows = query(*connection_,
                           sql + ">= min(?2, ifnull((" + last + "), ?2)) UNION ALL " + sql + "< '2000' ORDER BY 4, 1",
                           medication_id, since);
         rows.executeStep();) {
      const auto moment = read_moment(value_at<std::string>(rows, 3));
      if (!moment) continue;
      doses.push_back({.id = value_at<std::int64_t>(rows, 0),
                       .medication_id = value_at<std::int64_t>(rows, 1),
                       .patient_id = value_at<std::int64_t>(rows, 2),
                       .administered_at = *moment,
                       .administered_by = value_at<std::string>(rows, 4),
                       .status = value_at<AdministrationStatus>(rows, 5),
                       .notes = value_at<std::optional<std::string>>(rows, 6)});
    }
    std::ranges::stable_sort(doses, {}, &MedicationAdministration::administered_at);
    if (doses.empty()) return doses;
    const Moment begin = std::min<Moment>(date::local_days(since), doses.back().administered_at);
    doses.erase(doses.begin(), std::ranges::lower_bound(doses, begin, {}, &MedicationAdministration::administered_at));
    return doses;
  });
}

}  // namespace db::administration_db
