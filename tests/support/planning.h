#pragma once

#include <string>

#include "db/all_stores.h"
#include "db/deployment_db.h"
#include "db/staff_db.h"
#include "support/data_folder.h"
#include "support/patients.h"
#include "support/wall_clock.h"

namespace support {

inline base::dates::Date day(const std::string& text) { return base::dates::parse_date(text).value(); }

// A small service: the members Anna Meier (1) and Bernd Schulz (2), the patients Maria Becker (1) and Otto Krause (2).
struct Service {
  Service() {
    base::take(db::open_all_stores());
    base::take(staff.save_details({.first_name = "Anna", .last_name = "Meier"}));
    base::take(staff.save_details({.first_name = "Bernd", .last_name = "Schulz"}));
    auto patients = base::take(db::patient_db::PatientDb::open());
    base::take(patients.insert(patient("Becker", "Maria")));
    base::take(patients.insert(patient("Krause", "Otto")));
  }

  void plan(std::int64_t staff_id, std::int64_t patient_id, const std::string& date, const std::string& start,
            const std::string& end, const std::string& status = "geplant") {
    base::take(deployments.save({.staff_id = staff_id,
                                 .patient_id = patient_id,
                                 .service_date = day(date),
                                 .start_time = start,
                                 .end_time = end,
                                 .status = status,
                                 .travel_time_minutes = 10,
                                 .break_time_minutes = 5}));
  }

  std::string value(const std::string& sql) { return support::value(database, sql); }

  const WallClock noon{std::chrono::hours(12)};
  SQLite::Database database{data_dir::db_path().string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE, 5000};
  db::staff_db::StaffDb staff = base::take(db::staff_db::StaffDb::open());
  db::deployment_db::DeploymentDb deployments = base::take(db::deployment_db::DeploymentDb::open());
};

struct OwnFolder {
  DataFolder folder;
};

// The same for tests without a screen, which would bring the data folder.
struct Planning : OwnFolder, Service {};

}  // namespace support
