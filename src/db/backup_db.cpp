#include "db/backup_db.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <map>
#include <stop_token>
#include <thread>

#include <SQLiteCpp/Backup.h>
#include <fmt/format.h>
#include <glib.h>
#include <sqlite3.h>

#include "base/crypto.h"
#include "base/files.h"
#include "db/restore_lock.h"
#include "db/restore_stamp.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace db::backup_db {
namespace {

constexpr char schema[] = R"(CREATE TABLE IF NOT EXISTS backup_history (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    filename TEXT NOT NULL,
    file_path TEXT NOT NULL,
    file_size_bytes INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL DEFAULT (datetime('now','localtime')),
    status TEXT NOT NULL DEFAULT 'success',
    notes TEXT NOT NULL DEFAULT '',
    checksum TEXT NOT NULL DEFAULT ''
);)";

constexpr int pages_a_step = 2048;

std::string pragma(SQLite::Database& connection, const std::string& name) {
  return connection.execAndGet("PRAGMA " + name).getString();
}

// Opens a file that is only read. As immutable it gets no side files; but one that came with its write-ahead log, as
// from a folder that was rescued whole, has its newest changes there.
Connection open_to_read(const fs::path& file) {
  std::error_code no_log;
  const bool has_log = fs::file_size(file.string() + "-wal", no_log) > 0 && !no_log;
  const std::unique_ptr<char, decltype(&g_free)> path(g_uri_escape_string(fs::absolute(file).c_str(), "/", false),
                                                      g_free);
  return take(open_connection(fmt::format("file://{}?mode=ro{}", path.get(), has_log ? "" : "&immutable=1")));
}

// As the head of the file says. SQLite would read the schema first, and that may be what is damaged.
bool has_log(const fs::path& file) {
  char head[20] = {};
  std::ifstream(file, std::ios::binary).read(head, sizeof head);
  return head[18] == 2;
}

// One database over another. Until the last page is written nothing of it counts.
class Copy {
 public:
  Copy(SQLite::Database& from, SQLite::Database& to, std::chrono::milliseconds patience)
      : backup_(to, from), patience_(patience) {
    from.setBusyTimeout(0);
    to.setBusyTimeout(0);
  }

  // From here on nobody else writes to the destination.
  void lock(const base::Progress& progress) { step(0, progress); }

  // Reports as the given one of so many equal stages.
  void run(const base::Progress& progress, std::size_t stage, std::size_t stages) {
    while (step(pages_a_step, progress) != SQLITE_DONE) {
      const auto pages = static_cast<std::size_t>(backup_.getTotalPageCount());
      progress.report((stage + 1) * pages - static_cast<std::size_t>(backup_.getRemainingPageCount()), stages * pages);
    }
  }

 private:
  int step(int pages, const base::Progress& progress) {
    const auto deadline = std::chrono::steady_clock::now() + patience_;
    while (!progress.stopped()) {
      const int code = backup_.executeStep(pages);
      if (code == SQLITE_OK || code == SQLITE_DONE) return code;
      if (std::chrono::steady_clock::now() >= deadline) throw SQLite::Exception(sqlite3_errstr(code), code);
      std::this_thread::sleep_for(50ms);
    }
    throw base::Failure({"Abgebrochen"});
  }

  SQLite::Backup backup_;
  std::chrono::milliseconds patience_;
};

// `accept` sees the copy before it gets its name.
fs::path write_copy(const fs::path& live, const fs::path& before, const base::Progress& progress, std::size_t stages,
                    std::chrono::milliseconds patience, const std::function<void(const fs::path&)>& accept) {
  base::files::remove_old_drafts(before.parent_path());
  const auto copy = [&](const fs::path& draft) {
    return attempt([&] {
      const Connection from = take(open_connection(live)), to = take(open_connection(draft));
      // A draft that fails is thrown away, and one that does not is flushed as a whole.
      to->exec("PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF");
      // Reading all the while keeps the moment: otherwise every write of somebody else would start the copy over.
      from->setBusyTimeout(static_cast<int>(patience.count()));
      from->exec("BEGIN; PRAGMA schema_version");
      Copy(*from, *to, patience).run(progress, 0, stages);
    });
  };
  return take(base::files::write_stamped(before, ".db", [&](const fs::path& draft) {
    return copy(draft).and_then([&] { return attempt([&] { accept(draft); }); });
  }));
}

// A database with a write-ahead log takes pages of its own size only.
Connection with_page_size(Connection source, const std::string& size) {
  if (pragma(*source, "page_size") == size) return source;
  const fs::path file = data_dir::db_path().string() + ".resized";
  take(base::files::write_with(file, [&](const fs::path& draft) {
    return attempt([&] {
      // The first copy keeps the size, since its source may not be written.
      execute(*source, "VACUUM INTO ?1", draft.string());
      take(open_connection(draft))->exec("PRAGMA page_size = " + size + "; VACUUM");
    });
  }));
  Connection resized = open_to_read(file);
  fs::remove(file);  // it lasts as long as its connection
  return resized;
}

// All that comes goes into the log first. Where it does not fit into the file afterwards, the log cannot begin again,
// and after a successful restore nobody could store anything.
void expect_room(const fs::path& file, SQLite::Database& coming) {
  std::error_code unknown;
  const fs::space_info disk = fs::space(file, unknown);
  if (unknown || disk.capacity == 0) return;  // some network drives do not say
  const auto size = static_cast<std::uintmax_t>(
      coming.execAndGet("SELECT page_count * page_size FROM pragma_page_count, pragma_page_size").getInt64());
  const std::uintmax_t growth = size - std::min(size, fs::file_size(file));
  constexpr std::uintmax_t megabyte = 1'000'000;  // one for what others write meanwhile
  const std::uintmax_t needed = size + size / 100 + growth + megabyte;
  if (disk.available < needed)
    throw base::Failure(
        {fmt::format("Auf der Festplatte fehlen {} MB Platz", (needed - disk.available) / megabyte + 1)});
}

// No number of the replaced database may be given out again: it stands on invoices, and in other programs' windows.
void continue_numbers(const fs::path& replaced, SQLite::Database& live) {
  const auto numbers = attempt([&] {
    std::map<std::string, std::int64_t> found;
    const Connection connection = open_to_read(replaced);
    SQLite::Statement rows(*connection, "SELECT name, seq FROM sqlite_sequence");
    while (rows.executeStep()) found[value_at<std::string>(rows, 0)] = value_at<std::int64_t>(rows, 1);
    return found;
  });
  if (!numbers) return;  // it was damaged, or an empty file

  Transaction transaction(live);
  // SQLite makes its own table with the first one that is counted.
  live.exec("CREATE TABLE numbers_begin (id INTEGER PRIMARY KEY AUTOINCREMENT); DROP TABLE numbers_begin");
  for (const auto& [table, number] : *numbers)
    if (execute(live, "UPDATE sqlite_sequence SET seq = max(seq, ?1) WHERE name = ?2", number, table) == 0)
      execute(live, "INSERT INTO sqlite_sequence (seq, name) VALUES (?1, ?2)", number, table);
  transaction.commit();
}

// Names the safety copy, from before the live database is replaced until its numbers go on.
fs::path unfinished() { return data_dir::db_path().string() + ".restoring"; }

}  // namespace

Result<BackupDb> BackupDb::open(const fs::path& file) {
  return attempt([&] {
    BackupDb store(take(open_connection(file)), file);
    store.connection_->exec(schema);
    return store;
  });
}

Result<std::vector<BackupRecord>> BackupDb::list_backups() const {
  return attempt([&] {
    return read_all<BackupRecord>(
        query(*connection_, "SELECT * FROM backup_history ORDER BY created_at DESC, id DESC"));
  });
}

Result<BackupRecord> BackupDb::insert_backup(const BackupRecord& backup) {
  return attempt([&] {
    execute_with(*connection_, insert_into("backup_history", columns_of<BackupRecord>({"id", "created_at", "status"})),
                 backup);
    return read_first<BackupRecord>(query(*connection_, "SELECT * FROM backup_history WHERE id = last_insert_rowid()"))
        .value();
  });
}

Result<int> BackupDb::delete_record(std::int64_t id) {
  return attempt([&] { return execute(*connection_, "DELETE FROM backup_history WHERE id = ?1", id); });
}

Result<fs::path> BackupDb::create_backup(const fs::path& before, const base::Progress& progress) const {
  const auto expect_sound = [&](const fs::path& copy) {
    if (take(is_sound(copy, progress))) return;
    throw base::Failure({progress.stopped() ? "Abgebrochen"
                                            : "Die Datenbank ist beschädigt. Stellen Sie die letzte gute Sicherung "
                                              "wieder her."});
  };
  return attempt([&] { return write_copy(file_, before, progress, 2, usual_patience, expect_sound); });
}

Result<fs::path> BackupDb::restore_from(const fs::path& backup, const base::Progress& progress,
                                        std::chrono::milliseconds patience) {
  return attempt([&] {
    if (!fs::exists(backup)) throw base::Failure({"Backup-Datei nicht gefunden"});
    const fs::path file = data_dir::db_path();
    const Connection live = take(open_connection(file));
    live->exec("PRAGMA schema_version");  // reads the head of the file, even where the rest is damaged
    const Connection source = with_page_size(open_to_read(backup), pragma(*live, "page_size"));
    const bool readable_while_locked = has_log(file);
    const std::string stamp = restore_stamp::current();
    fs::path safety_copy;
    const auto replaced = attempt([&] {
      Copy restoring(*source, *live, patience);
      // What somebody stored between the two copies would be in neither.
      if (readable_while_locked) restoring.lock(progress);
      safety_copy = write_copy(file, file.string() + ".pre-restore.", progress, 2, patience,
                               [](const fs::path&) {});  // also a damaged one may hold what nobody else has
      expect_room(file, *source);
      take(base::files::write(unfinished(), safety_copy.string()));
      take(restore_stamp::leave());  // others wait for the lock already, with what they mean for the replaced data
      restoring.run(progress, 1, 2);
    });
    std::error_code ignored;
    if (!replaced) {
      // All is as it was, and a full disk must take new entries again.
      static_cast<void>(restore_stamp::leave(stamp));
      live->tryExec("PRAGMA wal_checkpoint(TRUNCATE)");
      fs::remove(unfinished(), ignored);
      fs::remove(safety_copy, ignored);
      throw base::Failure(replaced.error());
    }
    static_cast<void>(restore_stamp::leave());  // for windows that were opened meanwhile, and still show the old data
    live->setBusyTimeout(static_cast<int>(patience.count()));
    const auto continued = attempt([&] { continue_numbers(safety_copy, *live); });
    fs::remove(unfinished(), ignored);
    if (!continued) {
      take(put_back(safety_copy));
      static_cast<void>(restore_stamp::leave(stamp));
      throw base::Failure(continued.error());
    }
    // The log is now as large as the database. Where it cannot be folded in yet, a later write does that.
    live->tryExec("PRAGMA wal_checkpoint(TRUNCATE)");
    return safety_copy;
  });
}

void BackupDb::finish_killed_restore() {
  const auto safety_copy = base::files::read(unfinished());
  if (!safety_copy) return;
  const auto held = restore_lock::keep_restores_out();
  if (!held) return;  // it is still going on
  static_cast<void>(attempt([&] {
    continue_numbers(*safety_copy, *take(open_connection(data_dir::db_path())));
    fs::remove(unfinished());
  }));
}

Result<> BackupDb::put_back(const fs::path& safety_copy) {
  const auto copied = attempt([&] {
    const Connection live = take(open_connection(data_dir::db_path())), source = open_to_read(safety_copy);
    Copy(*source, *live, usual_patience).run({}, 0, 1);
  });
  std::error_code ignored;
  if (copied) fs::remove(safety_copy, ignored);
  return prefixed("Die bisherigen Daten liegen nur noch in der Sicherheitskopie " + safety_copy.string() + ": ",
                  copied);
}

Result<bool> BackupDb::is_sound(const fs::path& file, const base::Progress& progress) {
  const auto sound = attempt([&] {
    const Connection connection = open_to_read(file);
    const std::stop_callback stopped(progress.stop, [&] { sqlite3_interrupt(connection->getHandle()); });
    connection->exec("PRAGMA cache_size = -64000");  // it looks every row up in every index
    // To SQLite an empty file is a database as well.
    return pragma(*connection, "page_count") != "0" && pragma(*connection, "integrity_check(1)") == "ok";
  });
  const int refusal = sound ? SQLITE_OK : sound.error().code & 0xff;
  if (refusal == SQLITE_CANTOPEN || refusal == SQLITE_IOERR) return sound;
  return sound.value_or(false);
}

bool BackupDb::is_practice(const fs::path& file) {
  return attempt([&] {
           SQLite::Statement(*open_to_read(file), "SELECT id, first_name, last_name, birth_date FROM patients");
         })
      .has_value();
}

Result<std::string> BackupDb::sha256_file(const fs::path& file) { return base::crypto::sha256_hex_of_file(file); }

Result<bool> BackupDb::verify_backup(const fs::path& file, const std::string& checksum) {
  return sha256_file(file).map([&](const std::string& found) { return found == checksum; });
}

}  // namespace db::backup_db
