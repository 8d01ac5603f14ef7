#pragma once

#include <string>

#include "base/json.h"
#include "db/all_stores.h"
#include "db/care_service_db.h"
#include "db/with_store.h"
#include "models/ti.h"
#include "support/bytes.h"
#include "support/patients.h"

namespace support {

// An insured patient; the first one is number 1.
inline void store_insured(const std::string& last_name, const std::string& insurance_id = "A123456789") {
  auto insured = patient(last_name);
  insured.insurance_id = insurance_id;
  insured.insurance_name = "AOK";
  insured.care_level = "3";
  base::take(db::open_all_stores());
  db::with_store(&db::patient_db::PatientDb::insert, insured).value();
}

inline void store_service(std::int64_t patient_id, const std::string& day, const std::string& type, int minutes) {
  const auto connection = db::open_connection(data_dir::db_path()).value();
  db::care_service_db::add_care_service(*connection, patient_id, *base::dates::parse_date(day), type, "", minutes)
      .value();
}

// A record as a gateway sends it.
template <class Value>
std::string as_json(const Value& value) {
  return base::json::compact(base::json::write(value));
}

}  // namespace support
