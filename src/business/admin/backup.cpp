#include "business/admin/backup.h"

#include <algorithm>
#include <mutex>

#include <fmt/format.h>

#include "base/files.h"
#include "base/text.h"
#include "db/all_stores.h"
#include "db/backup_db.h"
#include "db/restore_lock.h"
#include "db/restore_stamp.h"
#include "db/user_db.h"

namespace fs = std::filesystem;
using base::Failure;
using base::Result;
using base::take;
using db::attempt;
using db::backup_db::BackupDb;

namespace business::backup {
namespace {

constexpr char folder_name[] = "backups";
constexpr char failed[] = "Backup fehlgeschlagen: ";
constexpr char not_restored[] = "Wiederherstellung fehlgeschlagen: ";

// An automatic backup can fall due at any moment. One begun before a restore must not be entered in its history.
std::mutex one_at_a_time;

BackupDb open_history() { return take(BackupDb::open(), "Datenbankfehler: "); }

// The row may have been written on Windows.
fs::path file_of(const BackupRecord& backup) {
  return data_dir::folder() / base::text::replace_all(backup.file_path, "\\", "/");
}

bool same(const fs::path& one, const fs::path& other) {
  std::error_code missing;
  return fs::equivalent(one, other, missing);
}

bool is_there(const fs::path& file) {
  std::error_code unreadable;
  return fs::exists(file, unreadable);
}

// What is newest may stand in a file of its own, which is no database.
bool is_live(const fs::path& file) {
  const std::string live = data_dir::db_path().string();
  return same(file, live) || same(file, live + "-wal") || same(file, live + "-shm");
}

void refuse_live(const fs::path& file) {
  if (is_live(file)) throw Failure({std::string(not_restored) + "Die ausgewählte Datei ist die laufende Datenbank."});
}

// A backup or a restore that was killed, as by a shutdown, leaves a whole database behind. Nobody sees it, and people
// would delete good backups to make room.
void remove_remains() {
  for (const fs::path& folder : {data_dir::folder(), data_dir::folder() / folder_name})
    base::files::remove_old_drafts(folder);
}

// For the backup, and for what people go on storing.
void expect_room_for_two() {
  remove_remains();
  std::error_code unknown;
  const fs::space_info disk = fs::space(data_dir::folder(), unknown);
  if (unknown || disk.capacity == 0) return;  // some network drives do not say
  const std::uintmax_t needed = 2 * take(attempt([] { return fs::file_size(data_dir::db_path()); }), failed);
  constexpr std::uintmax_t megabyte = 1'000'000;
  if (disk.available < needed)
    throw Failure({fmt::format("{}Auf der Festplatte fehlen {} MB Platz. Löschen Sie ältere Backups.", failed,
                               (needed - disk.available) / megabyte + 1)});
}

// What a start does: an older backup lacks tables, columns or roles.
Result<> bring_up_to_date() {
  return attempt([] {
    take(db::open_all_stores());
    auto users = take(db::user_db::UserDb::open());
    take(users.seed_default_roles());
    take(users.seed_default_users());
    take(users.get_all_users());  // or nobody could log in
  });
}

std::string shown(const fs::path& copy) {
  return (same(copy.parent_path(), data_dir::folder()) ? copy.filename() : copy).string();
}

std::string restore(const fs::path& file, const base::Progress& progress) {
  const auto alone = take(db::restore_lock::keep_others_out(), not_restored);
  const auto sound = BackupDb::is_sound(file, progress);
  if (!sound)
    throw Failure(
        {fmt::format("{}Die Datei lässt sich hier nicht lesen ({}). Kopieren Sie sie, und eine „-wal“-Datei "
                     "daneben, in einen eigenen Ordner.",
                     not_restored, sound.error().text)});
  if (!*sound) throw Failure({"Die ausgewählte Datei ist keine gültige SQLite-Datenbank."});
  if (!BackupDb::is_practice(file)) throw Failure({"Die ausgewählte Datei ist keine Sicherung dieses Programms."});
  const std::scoped_lock turn(one_at_a_time);
  remove_remains();
  const std::string stamp = db::restore_stamp::current();
  const fs::path safety_copy = take(BackupDb::restore_from(file, progress), not_restored);
  if (const auto opened = bring_up_to_date(); !opened) {
    take(BackupDb::put_back(safety_copy), not_restored);
    static_cast<void>(db::restore_stamp::leave(stamp));
    throw Failure({not_restored + opened.error().text + ". Die bisherigen Daten sind wieder da."});
  }
  return shown(safety_copy);
}

}  // namespace

Result<BackupRecord> BackupManager::create_backup(const std::string& note, const base::Progress& progress) {
  return attempt([&] {
    const std::scoped_lock turn(one_at_a_time);
    BackupDb history = open_history();
    const fs::path folder = data_dir::folder() / folder_name;
    take(base::files::make_folder(folder), failed);
    const fs::path file = take(history.create_backup(folder / "kestrowandelin_", progress), failed);
    const auto size = take(attempt([&] { return fs::file_size(file); }), failed);
    const BackupRecord backup{.filename = file.filename().string(),
                              .file_path = (folder_name / file.filename()).string(),
                              .file_size_bytes = static_cast<std::int64_t>(size),
                              .notes = note,
                              .checksum = take(BackupDb::sha256_file(file), failed)};
    return take(history.insert_backup(backup), "Datenbankeintrag fehlgeschlagen: ");
  });
}

Result<std::optional<BackupRecord>> BackupManager::create_due_backup(unsigned every_hours) {
  return attempt([&]() -> std::optional<BackupRecord> {
    // One that a wrong clock has dated to some later year is not recent.
    const auto is_recent = [&](const BackupRecord& backup) {
      return std::chrono::abs(base::dates::now() - backup.created_at) < std::chrono::hours(every_hours);
    };
    if (std::ranges::any_of(take(list_backups()), is_recent)) return std::nullopt;
    expect_room_for_two();
    return take(create_backup(fmt::format("Auto-Backup (alle {} h)", every_hours)));
  });
}

Result<std::vector<BackupRecord>> BackupManager::list_backups() {
  return attempt([] {
    auto backups = take(open_history().list_backups(), "Fehler beim Laden: ");
    std::erase_if(backups, [](const BackupRecord& backup) { return !is_there(file_of(backup)); });
    return backups;
  });
}

Result<> BackupManager::delete_backup(const BackupRecord& backup) {
  return attempt([&] {
    BackupDb history = open_history();
    const fs::path file = file_of(backup);
    std::error_code refused;
    if (same(file.parent_path(), data_dir::folder() / folder_name) && !is_live(file)) fs::remove(file, refused);
    if (refused) throw Failure({"Datei konnte nicht gelöscht werden: " + refused.message()});
    take(history.delete_record(backup.id), "Datenbankeintrag konnte nicht gelöscht werden: ");
  });
}

Result<std::string> BackupManager::restore_backup(const BackupRecord& backup, const base::Progress& progress) {
  return attempt([&] {
    const fs::path file = file_of(backup);
    if (!is_there(file)) throw Failure({"Backup-Datei nicht gefunden: " + backup.file_path});
    refuse_live(file);
    if (!take(BackupDb::verify_backup(file, backup.checksum), "Integritätsprüfung fehlgeschlagen: "))
      throw Failure({"Backup-Datei beschädigt oder manipuliert (SHA-256 stimmt nicht überein)."});
    return restore(file, progress);
  });
}

Result<std::string> BackupManager::restore_from_file(const fs::path& file, const base::Progress& progress) {
  return attempt([&] {
    if (!is_there(file)) throw Failure({"Datei nicht gefunden: " + file.string()});
    refuse_live(file);
    return restore(file, progress);
  });
}

std::string BackupManager::format_size(std::int64_t bytes) {
  constexpr double kilo = 1024;
  const auto size = static_cast<double>(bytes);
  if (size < kilo) return fmt::format("{} B", bytes);
  if (size < kilo * kilo) return fmt::format("{:.1f} KB", size / kilo);
  return fmt::format("{:.1f} MB", size / (kilo * kilo));
}

}  // namespace business::backup
