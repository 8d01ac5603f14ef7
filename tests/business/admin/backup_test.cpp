#include "business/admin/backup.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <set>

#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/files.h"
#include "business/admin/data_import.h"
#include "business/billing/billing_run.h"
#include "db/all_stores.h"
#include "db/backup_db.h"
#include "db/restore_lock.h"
#include "db/restore_stamp.h"
#include "db/service_catalog_db.h"
#include "db/with_store.h"
#include "support/bytes.h"
#include "support/data_folder.h"
#include "support/patients.h"

namespace fs = std::filesystem;
using base::take;
using business::backup::BackupManager;
using business::backup::BackupRecord;
using db::backup_db::BackupDb;
using db::patient_db::PatientDb;

namespace {

constexpr char no_database[] = "Die ausgewählte Datei ist keine gültige SQLite-Datenbank.";

struct Backup : testing::Test {
  void SetUp() override {
    // Not the usual name, as with --db.
    setenv("KESTROWANDELIN_DB", (folder.path() / "praxis 100%?.db").c_str(), 1);
    take(db::open_all_stores());
    take(db::with_store(&PatientDb::insert, support::patient("Vorher")));
  }

  void change() { folder.database().exec("UPDATE patients SET last_name = 'Nachher'"); }
  // Enough for a copy to take several steps.
  void grow() { folder.database().exec("CREATE TABLE ballast AS SELECT zeroblob(18000000) AS bytes"); }
  // One page, of a table that nothing here reads.
  void damage() {
    SQLite::Database database = folder.database();
    const int page =
        std::stoi(support::value(database, "SELECT rootpage FROM sqlite_master WHERE name = 'wound_records'"));
    database.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    std::fstream(data_dir::db_path(), std::ios::in | std::ios::out).seekp((page - 1) * 4096) << std::string(99, 'x');
  }
  static std::string patient_in(const fs::path& file = data_dir::db_path()) {
    SQLite::Database database(file.string(), SQLite::OPEN_READWRITE);
    EXPECT_EQ(support::value(database, "PRAGMA integrity_check"), "ok");
    return support::value(database, "SELECT last_name FROM patients");
  }
  std::set<std::string> files_in(const char* subfolder, const char* with = "") {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder.path() / subfolder))
      if (const std::string name = entry.path().filename(); name.find(with) != name.npos) names.insert(name);
    return names;
  }
  fs::path file_of(const BackupRecord& backup) { return folder.path() / backup.file_path; }

  support::DataFolder folder;
};

TEST_F(Backup, BringsThePatientBackAndKeepsTheChangeInTheSafetyCopy) {
  const PatientDb open_all_day = take(PatientDb::open());
  const BackupRecord backup = take(BackupManager::create_backup("Notiz"));
  const std::string bytes = take(base::files::read(file_of(backup)));
  EXPECT_EQ(backup.checksum, base::crypto::sha256_hex(bytes));
  EXPECT_EQ(backup.file_size_bytes, std::ssize(bytes));
  EXPECT_EQ(take(BackupManager::list_backups()).at(0).notes, "Notiz");
  change();

  const std::string safety_copy = take(BackupManager::restore_backup(backup));
  EXPECT_EQ(take(open_all_day.get_all()).at(0).last_name, "Vorher");
  EXPECT_TRUE(safety_copy.starts_with("praxis 100%?.db.pre-restore.2")) << safety_copy;
  EXPECT_EQ(patient_in(folder.path() / safety_copy), "Nachher");
  EXPECT_EQ(files_in("backups"), std::set{backup.filename});
  EXPECT_TRUE(take(BackupDb::verify_backup(file_of(backup), backup.checksum)));
}

TEST_F(Backup, NeverOverwritesAnother) {
  for (int count = 0; count < 3; ++count) take(BackupManager::restore_backup(take(BackupManager::create_backup(""))));
  EXPECT_EQ(files_in("backups").size(), 3u);
  EXPECT_EQ(files_in("", "pre-restore").size(), 3u);
}

TEST_F(Backup, KeepsItsMomentWhileOthersWrite) {
  grow();
  int steps = 0;
  const auto backup = BackupManager::create_backup("", {[&](std::size_t, std::size_t) {
                                                     if (++steps < 10) change();
                                                   }});
  EXPECT_EQ(steps, 2);
  EXPECT_EQ(patient_in(file_of(take(backup))), "Vorher");
}

TEST_F(Backup, RefusesWhatIsNoSoundDatabaseBeforeAnythingIsWritten) {
  const BackupRecord backup = take(BackupManager::create_backup(""));
  const std::string whole = take(base::files::read(file_of(backup)));
  change();
  const fs::path chosen = folder.path() / "chosen.db";
  for (const std::string& bytes : {std::string(), std::string("ein Text"), whole.substr(0, 16),
                                   whole.substr(0, whole.size() / 2), std::string(whole).replace(4096, 99, 99, 'x')}) {
    take(base::files::write(chosen, bytes));
    EXPECT_EQ(BackupManager::restore_from_file(chosen).error().text, no_database) << bytes.size();
  }
  fs::create_directory(folder.path() / "unreadable.db");
  EXPECT_TRUE(BackupManager::restore_from_file(folder.path() / "unreadable.db")
                  .error()
                  .text.starts_with("Wiederherstellung fehlgeschlagen: Die Datei lässt sich hier nicht lesen ("));
  fs::create_symlink(data_dir::db_path(), folder.path() / "link.db");
  EXPECT_EQ(BackupManager::restore_from_file(folder.path() / "link.db").error().text,
            "Wiederherstellung fehlgeschlagen: Die ausgewählte Datei ist die laufende Datenbank.");
  take(base::files::append(file_of(backup), "x"));
  EXPECT_EQ(BackupManager::restore_backup(backup).error().text,
            "Backup-Datei beschädigt oder manipuliert (SHA-256 stimmt nicht überein).");
  fs::remove(file_of(backup));
  EXPECT_EQ(BackupManager::restore_backup(backup).error().text, "Backup-Datei nicht gefunden: " + backup.file_path);
  EXPECT_EQ(patient_in(), "Nachher");
  EXPECT_TRUE(files_in("", "pre-restore").empty());
}

TEST_F(Backup, FailsWhereTheDatabaseIsDamagedAndARestoreHeals) {
  const BackupRecord good = take(BackupManager::create_backup(""));
  change();
  damage();
  EXPECT_EQ(BackupManager::create_backup("").error().text,
            "Backup fehlgeschlagen: Die Datenbank ist beschädigt. Stellen Sie die letzte gute Sicherung wieder her.");
  EXPECT_EQ(files_in("backups"), std::set{good.filename});
  take(BackupManager::restore_backup(good));
  EXPECT_EQ(patient_in(), "Vorher");
  EXPECT_EQ(files_in("", "pre-restore").size(), 1u);

  const PatientDb open_all_day = take(PatientDb::open());
  SQLite::Database(data_dir::db_path().string(), SQLite::OPEN_READWRITE)
      .exec("PRAGMA writable_schema = ON; UPDATE sqlite_master SET sql = 'CREATE' WHERE name = 'wound_records'");
  EXPECT_FALSE(PatientDb::open());
  take(BackupManager::restore_from_file(file_of(good)));
  EXPECT_EQ(take(open_all_day.get_all()).at(0).last_name, "Vorher");
}

TEST_F(Backup, RefusesADatabaseOfAnotherProgramOrPutsThePracticeBack) {
  change();
  const fs::path chosen = folder.path() / "chosen.db";
  const std::pair<const char*, const char*> cases[] = {
      {"CREATE TABLE users (login)", "Die ausgewählte Datei ist keine Sicherung dieses Programms."},
      {"CREATE TABLE patients (id, first_name, last_name, birth_date)",
       "Wiederherstellung fehlgeschlagen: no such column: password_hash. Die bisherigen Daten sind wieder da."}};
  for (const auto& [table, refusal] : cases) {
    SQLite::Database(chosen.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE).exec(table);
    EXPECT_EQ(BackupManager::restore_from_file(chosen).error().text, refusal);
    EXPECT_EQ(patient_in(), "Nachher");
    EXPECT_TRUE(files_in("", "pre-restore").empty());
  }
}

TEST_F(Backup, ARestoreAndLongWorkKeepEachOtherOut) {
  grow();
  const BackupRecord backup = take(BackupManager::create_backup(""));
  auto billing = take(db::restore_lock::keep_restores_out());
  take(db::restore_lock::keep_restores_out());  // and an import beside it
  EXPECT_TRUE(BackupManager::restore_backup(backup).error().text.starts_with(
      "Wiederherstellung fehlgeschlagen: Gerade läuft eine Abrechnung"));
  billing.reset();
  int refused = 0;
  take(BackupManager::restore_backup(
      backup, {[&](std::size_t, std::size_t) { refused += !db::restore_lock::keep_restores_out(); }}));
  EXPECT_GT(refused, 0);
  take(db::restore_lock::keep_restores_out());

  const auto restoring = take(db::restore_lock::keep_others_out());
  const std::string wait = db::restore_lock::keep_restores_out().error().text;
  using namespace business;
  EXPECT_EQ(support::refusal(billing_run::bill_month("SGB XI", date::year(2025) / 3)), wait);
  EXPECT_EQ(support::refusal(data_import::DataImporter::import_with_strategy("", data_import::ConflictStrategy::Skip)),
            wait);
  EXPECT_EQ(support::refusal(take(db::service_catalog_db::ServiceCatalogDb::open()).update_service_type({}, {})), wait);
}

TEST_F(Backup, ARestoreGivesNoNumberOutAgain) {
  const BackupRecord backup = take(BackupManager::create_backup(""));
  take(db::with_store(&PatientDb::insert, support::patient("Später")));
  folder.database().exec("INSERT INTO sqlite_sequence VALUES ('invoices', 52); DELETE FROM patients");
  take(BackupManager::restore_backup(backup));
  take(db::with_store(&PatientDb::insert, support::patient("Danach")));
  SQLite::Database live = folder.database();
  EXPECT_EQ(support::value(live, "SELECT id FROM patients WHERE last_name = 'Danach'"), "3");
  EXPECT_EQ(support::value(live, "SELECT seq FROM sqlite_sequence WHERE name = 'invoices'"), "52");
}

TEST_F(Backup, TakesAnOldFileWithSmallPagesAndWhatWaitsInItsLog) {
  const fs::path old = folder.path() / "old.db";
  auto still_open = std::make_unique<SQLite::Database>(old.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
  still_open->exec(R"(PRAGMA page_size = 1024; PRAGMA journal_mode = WAL;
      CREATE TABLE patients (id INTEGER PRIMARY KEY, first_name, last_name, birth_date, created_at, updated_at);
      INSERT INTO patients VALUES (1, 'Eva', 'Alt', '1940-01-01', '2020-01-01 08:00:00', '2020-01-01 08:00:00'))");
  take(BackupManager::restore_from_file(old));
  SQLite::Database live = folder.database();
  EXPECT_EQ(support::value(live, "SELECT last_name || ifnull(sync_token, '') FROM patients"), "Alt");
  EXPECT_EQ(support::value(live, "SELECT COUNT(*) FROM users WHERE username = 'admin'"), "1");
  EXPECT_EQ(support::value(live, "PRAGMA journal_mode"), "wal");

  still_open.reset();  // and its log goes
  change();
  take(BackupManager::restore_from_file(old));
  EXPECT_EQ(support::value(live, "SELECT last_name FROM patients"), "Alt");
}

TEST_F(Backup, ARestoreGivesUpOnALockedDatabaseAndLetsNobodyWriteInBetween) {
  grow();
  const fs::path file = file_of(take(BackupManager::create_backup("")));
  // Some keep it on another disk.
  fs::rename(data_dir::db_path(), folder.path() / "elsewhere.db");
  fs::create_symlink(folder.path() / "elsewhere.db", data_dir::db_path());
  SQLite::Database other = folder.database();
  other.exec("BEGIN IMMEDIATE");
  EXPECT_EQ(BackupDb::restore_from(file, {}, std::chrono::milliseconds(100)).error().text,
            "Die Datenbank ist gerade gesperrt (database is locked)");
  other.exec("ROLLBACK");

  other.setBusyTimeout(0);
  int refused = 0;
  take(BackupDb::restore_from(
      file, {[&](std::size_t, std::size_t) { refused += other.tryExec("DELETE FROM patients") != SQLite::OK; }}));
  EXPECT_EQ(refused, 4);
}

TEST_F(Backup, ARestoreThatIsKilledChangesNothing) {
  grow();
  const BackupRecord backup = take(BackupManager::create_backup(""));
  change();
  // In the safety copy, and in the middle of the live database.
  for (int steps : {1, 4}) {
    const pid_t child = fork();
    if (child == 0) {
      static_cast<void>(BackupManager::restore_backup(backup, {[&](std::size_t, std::size_t) {
                                                        if (--steps == 0) raise(SIGKILL);
                                                      }}));
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_EQ(patient_in(), "Nachher");
    EXPECT_EQ(files_in("", "pre-restore").size(), steps == 1 ? 0u : 1u);
  }
}

TEST_F(Backup, ARestoreThatIsKilledAtItsEndGivesNoNumberOutAgain) {
  grow();
  const BackupRecord backup = take(BackupManager::create_backup(""));
  take(db::with_store(&PatientDb::insert, support::patient("Später")));
  const pid_t child = fork();
  if (child == 0) {
    static_cast<void>(BackupManager::restore_backup(backup));
    _exit(0);
  }
  // All pages are in the log then, with a head for each, and on their way to the disk.
  const auto whole = static_cast<std::uintmax_t>(backup.file_size_bytes / 4096 * (4096 + 24));
  std::error_code none;
  while (waitpid(child, nullptr, WNOHANG) == 0)
    if (const auto log = fs::file_size(data_dir::db_path().string() + "-wal", none); !none && log > whole)
      kill(child, SIGKILL);
  BackupDb::finish_killed_restore();
  take(db::with_store(&PatientDb::insert, support::patient("Danach")));
  SQLite::Database live = folder.database();
  EXPECT_EQ(support::value(live, "SELECT id FROM patients WHERE last_name = 'Danach'"), "3");
  EXPECT_TRUE(files_in("", "restoring").empty());
}

TEST_F(Backup, AFullDiskLeavesNoHalfFileAndTheDatabaseAsItWas) {
  grow();
  const BackupRecord large = take(BackupManager::create_backup(""));
  std::signal(SIGXFSZ, SIG_IGN);
  const auto with_little_room = [](auto work) {
    rlimit room{};
    getrlimit(RLIMIT_FSIZE, &room);
    const rlimit little{5000000, room.rlim_max};
    setrlimit(RLIMIT_FSIZE, &little);
    const auto result = work();
    setrlimit(RLIMIT_FSIZE, &room);
    return result ? std::string() : result.error().text;
  };
  EXPECT_TRUE(with_little_room([] { return BackupManager::create_backup(""); }).starts_with("Backup fehlgeschlagen: "));
  EXPECT_EQ(files_in("backups"), std::set{large.filename});

  change();
  folder.database().exec("DROP TABLE ballast; VACUUM");
  const PatientDb open_all_day = take(PatientDb::open());
  EXPECT_TRUE(with_little_room([&] {
                return BackupManager::restore_backup(large);
              }).starts_with("Wiederherstellung fehlgeschlagen: "));
  EXPECT_EQ(patient_in(), "Nachher");
  // And the disk does not stay full.
  EXPECT_TRUE(files_in("", "pre-restore").empty());
  EXPECT_EQ(fs::file_size(data_dir::db_path().string() + "-wal"), 0u);
}

// In a name space of its own, which this process never leaves.
bool mount_small_disk(const fs::path& place) {
  const std::string user = std::to_string(getuid()), group = std::to_string(getgid());
  if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
  std::ofstream("/proc/self/setgroups") << "deny";
  std::ofstream("/proc/self/uid_map") << "0 " + user + " 1";
  std::ofstream("/proc/self/gid_map") << "0 " + group + " 1";
  return mount("tmpfs", place.c_str(), "tmpfs", 0, "size=30m") == 0;
}

// The log would fit, and the database that it grows into would not: nothing could be stored any more.
TEST_F(Backup, ARestoreIsRefusedWhereItWouldFillTheDisk) {
  grow();
  const BackupRecord large = take(BackupManager::create_backup(""));
  const fs::path disk = folder.path() / "disk";
  fs::create_directory(disk);
  if (!mount_small_disk(disk)) GTEST_SKIP() << "this system lets nobody mount a disk";
  setenv("KESTROWANDELIN_DB", (disk / "new.db").c_str(), 1);
  take(db::open_all_stores());
  take(db::with_store(&PatientDb::insert, support::patient("Neu")));
  const auto refused = BackupManager::restore_from_file(file_of(large));
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().text.starts_with("Wiederherstellung fehlgeschlagen: Auf der Festplatte fehlen "));
  EXPECT_EQ(patient_in(), "Neu");

  setenv("KESTROWANDELIN_DATA_ROOT", disk.c_str(), 1);
  EXPECT_TRUE(take(BackupManager::create_due_backup(24)));
  folder.database().exec("CREATE TABLE ballast AS SELECT zeroblob(11000000) AS bytes");
  EXPECT_FALSE(take(BackupManager::create_due_backup(24)));
  fs::remove_all(disk / "backups");
  const fs::path killed = disk / "backups" / ".entwurf-old";
  fs::create_directory(disk / "backups");
  take(base::files::write(killed, ""));
  fs::last_write_time(killed, fs::file_time_type::clock::now() - std::chrono::hours(2));
  const auto full = BackupManager::create_due_backup(24);
  EXPECT_TRUE(support::refusal(full).starts_with("Backup fehlgeschlagen: Auf der Festplatte fehlen "));
  EXPECT_FALSE(fs::exists(killed)) << "it may be what takes the room";
  umount2(disk.c_str(), MNT_DETACH);
}

TEST_F(Backup, DeletesOnlyFilesAmongTheBackups) {
  const BackupRecord own = take(BackupManager::create_backup(""));
  take(base::files::write(folder.path() / "brief.txt", "wichtig"));
  const auto foreign = db::with_store(&BackupDb::insert_backup, BackupRecord{.file_path = "backups/../brief.txt"});
  take(BackupManager::delete_backup(take(foreign)));
  take(BackupManager::delete_backup(own));
  take(BackupManager::delete_backup(own));
  EXPECT_TRUE(fs::exists(folder.path() / "brief.txt"));
  EXPECT_TRUE(files_in("backups").empty());
  EXPECT_TRUE(take(BackupManager::list_backups()).empty());
}

TEST_F(Backup, IsDueWhereNoRecentOneIsHere) {
  const auto made = [] { return take(BackupManager::create_due_backup(24)).has_value(); };
  EXPECT_TRUE(made());
  EXPECT_FALSE(made());
  folder.database().exec("UPDATE backup_history SET created_at = '2099-01-01 08:00:00'");
  EXPECT_TRUE(made());
  EXPECT_FALSE(made()) << "one of a wrong clock stays the newest";
  fs::remove_all(folder.path() / "backups");
  EXPECT_TRUE(take(BackupManager::list_backups()).empty());
  EXPECT_TRUE(made());
  SQLite::Database live = folder.database();
  EXPECT_EQ(support::value(live, "SELECT COUNT(*) FROM backup_history"), "3");
}

TEST_F(Backup, ARestoreKeepsOutWhatOthersMeantForTheReplacedData) {
  const BackupRecord backup = take(BackupManager::create_backup(""));
  PatientDb theirs = take(PatientDb::open());
  db::restore_stamp::remember();
  const auto remembered = db::restore_stamp::remembered();
  take(theirs.insert(support::patient("Vor der Sicherung")));

  const fs::path foreign = folder.path() / "foreign.db";
  SQLite::Database(foreign.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE)
      .exec("CREATE TABLE users (login); CREATE TABLE patients (id, first_name, last_name, birth_date)");
  EXPECT_FALSE(BackupManager::restore_from_file(foreign));
  db::restore_stamp::remember(remembered);
  EXPECT_FALSE(db::restore_stamp::is_outdated()) << "the practice was put back";
  take(BackupManager::restore_backup(backup));
  EXPECT_FALSE(db::restore_stamp::is_outdated()) << "its own window goes on";
  take(theirs.insert(support::patient("Danach")));

  db::restore_stamp::remember(remembered);
  const auto refused = theirs.insert(support::patient("Verloren"));
  EXPECT_EQ(support::refusal(refused), "Inzwischen wurde eine Datensicherung wiederhergestellt.");
  EXPECT_EQ(support::refusal(theirs.change(1,
                                           [](auto& patient) {
                                             patient.city = "Ulm";
                                             return base::Result<>();
                                           })),
            support::refusal(refused));
  EXPECT_EQ(take(theirs.get_all()).size(), 2u);
  db::restore_stamp::remember(std::nullopt);
}

TEST_F(Backup, ClearsAwayWhatAKilledOneLeftLongAgo) {
  fs::create_directory(folder.path() / "backups");
  for (const char* name : {"backups/.entwurf-old", "backups/.entwurf-new", "backups/old.db"}) {
    take(base::files::write(folder.path() / name, ""));
    if (std::string(name).find("old") != std::string::npos)
      fs::last_write_time(folder.path() / name, fs::file_time_type::clock::now() - std::chrono::hours(2));
  }
  const BackupRecord backup = take(BackupManager::create_backup(""));
  EXPECT_EQ(files_in("backups"), (std::set<std::string>{".entwurf-new", "old.db", backup.filename}));
}

TEST(BackupSize, ChangesItsUnitAtWholeSteps) {
  const std::pair<std::int64_t, const char*> cases[] = {
      {1023, "1023 B"}, {1536, "1.5 KB"}, {1048575, "1024.0 KB"}, {1048576, "1.0 MB"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(BackupManager::format_size(bytes), text);
}

}  // namespace
