#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/progress.h"
#include "base/result.h"
#include "models/backup.h"

namespace business::backup {

using models::backup::BackupRecord;

// Backups in the folder "backups" of the data folder, and the way back from them. Every error is a whole message.
// A backup or a restore waits for the one that is running.
class BackupManager {
 public:
  static base::Result<BackupRecord> create_backup(const std::string& note, const base::Progress& progress = {});
  // For whoever looks from time to time: makes one where none of the last so many hours is there. It is refused where
  // less than the database's size would stay free, since a full disk stores nothing.
  static base::Result<std::optional<BackupRecord>> create_due_backup(unsigned every_hours);
  // Newest first, without those whose file is not here: the list of a database that was restored names others.
  static base::Result<std::vector<BackupRecord>> list_backups();
  // The row, and its file if that lies among the backups: rows can come from anybody's database.
  static base::Result<> delete_backup(const BackupRecord& backup);

  // Both check the file before anything is written, and bring an older one up to date afterwards. The result names
  // the safety copy of what was replaced.
  static base::Result<std::string> restore_backup(const BackupRecord& backup, const base::Progress& progress = {});
  static base::Result<std::string> restore_from_file(const std::filesystem::path& file,
                                                     const base::Progress& progress = {});

  // "1023 B", "1.5 KB", "2.0 MB"
  static std::string format_size(std::int64_t bytes);
};

}  // namespace business::backup
