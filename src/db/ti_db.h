#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "data_dir.h"
#include "db/database.h"
#include "models/ti.h"

namespace db::ti_db {

using models::ti::TiConfig;
using models::ti::VsdmData;

// The telematics configuration, the last insurance data that came for each number, and the log of requests.
class TiDb {
 public:
  static Result<TiDb> open(const std::filesystem::path& file = data_dir::db_path());

  Result<TiConfig> get_config() const;
  // Refuses where it is no longer the one that was read.
  Result<> save_config(const TiConfig& config, const TiConfig& read = {});

  // A blank number is nobody's: nothing is kept under it, and nothing found. What is kept gets the present time.
  Result<std::optional<VsdmData>> get_vsdm_cache(const std::string& insurance_id) const;
  Result<> save_vsdm_cache(VsdmData data);

  Result<std::int64_t> log_request(const std::string& request_type, std::optional<std::int64_t> patient_id,
                                   const std::string& request_data, const std::string& response_data, bool success,
                                   const std::string& error_message);

 private:
  explicit TiDb(Connection connection) : connection_(std::move(connection)) {}

  Connection connection_;
};

// A line in the log, if it can be written: no request fails over its log.
void log(const std::string& request_type, std::optional<std::int64_t> patient_id, const std::string& request_data,
         const std::string& response_data = "OK", bool success = true, const std::string& error_message = "");

}  // namespace db::ti_db
