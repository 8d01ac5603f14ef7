#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/progress.h"
#include "data_dir.h"
#include "db/database.h"
#include "models/backup.h"

namespace db::backup_db {

using models::backup::BackupRecord;

// How long a copy waits for a database that somebody else keeps locked.
inline constexpr std::chrono::milliseconds usual_patience = std::chrono::seconds(30);

// The history of backups, and the copying of whole databases. What is newest lies in the write-ahead log, so it is
// always SQLite that copies, never the file system.
class BackupDb {
 public:
  static Result<BackupDb> open(const std::filesystem::path& file = data_dir::db_path());

  // Newest first.
  Result<std::vector<BackupRecord>> list_backups() const;
  // The row as it was stored, with its id, time and status.
  Result<BackupRecord> insert_backup(const BackupRecord& backup);
  Result<int> delete_record(std::int64_t id);

  // Copies the database as it is at one moment, while others go on working. The copy is called `before`, the time and
  // ".db", and has that name only once it is whole and sound: it fails where the database is damaged.
  Result<std::filesystem::path> create_backup(const std::filesystem::path& before,
                                              const base::Progress& progress = {}) const;

  // Writes a safety copy beside the live database, whose path is the result, then replaces the live content in one
  // transaction. Open connections see it from their next statement on. New records get numbers that neither of the two
  // has given out. The caller has asked `is_sound` and `is_practice`.
  static Result<std::filesystem::path> restore_from(const std::filesystem::path& backup,
                                                    const base::Progress& progress = {},
                                                    std::chrono::milliseconds patience = usual_patience);
  // For the start: somebody may have ended the program when the data had been replaced, but not the numbers.
  static void finish_killed_restore();
  // Undoes a restore. The safety copy goes, unless that fails.
  static Result<> put_back(const std::filesystem::path& safety_copy);

  // Whether the file is a database in which SQLite finds no fault. It is left as it is. An error says that it could not
  // be read, and so may well be sound.
  static Result<bool> is_sound(const std::filesystem::path& file, const base::Progress& progress = {});
  // Whether it is one of this program's.
  static bool is_practice(const std::filesystem::path& file);
  static Result<std::string> sha256_file(const std::filesystem::path& file);
  static Result<bool> verify_backup(const std::filesystem::path& file, const std::string& checksum);

 private:
  BackupDb(Connection connection, std::filesystem::path file)
      : connection_(std::move(connection)), file_(std::move(file)) {}

  Connection connection_;
  std::filesystem::path file_;
};

}  // namespace db::backup_db
