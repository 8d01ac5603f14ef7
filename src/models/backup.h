#pragma once

#include <cstdint>
#include <string>
#include <tuple>

#include "base/dates.h"
#include "base/record.h"

namespace models::backup {

// One row of the history of backups.
struct BackupRecord {
  std::int64_t id = 0;
  std::string filename;
  std::string file_path;  // from the data folder
  std::int64_t file_size_bytes = 0;
  base::dates::DateTime created_at;
  std::string status;
  std::string notes;
  std::string checksum;  // SHA-256, in lower case

  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("id", &BackupRecord::id),
                      field("filename", &BackupRecord::filename),
                      field("file_path", &BackupRecord::file_path),
                      field("file_size_bytes", &BackupRecord::file_size_bytes),
                      field("created_at", &BackupRecord::created_at),
                      field("status", &BackupRecord::status),
                      field("notes", &BackupRecord::notes),
                      field("checksum", &BackupRecord::checksum)};
  }
};

}  // namespace models::backup
