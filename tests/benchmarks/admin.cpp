#include <sys/resource.h>

#include <fmt/format.h>

#include "benchmarks/benchmark.h"
#include "business/admin/archiving.h"
#include "business/admin/backup.h"
#include "business/admin/data_export.h"
#include "business/admin/data_import.h"

namespace fs = std::filesystem;
using base::take;
using business::backup::BackupManager;
using business::data_import::ConflictStrategy;
using business::data_import::DataImporter;

namespace {

void fill(SQLite::Database& database) {
  database.exec(benchmark::numbers(2000) + R"(INSERT INTO inventory_items (name, category, serial_number, location,
      assigned_to, value_eur, status, created_at, updated_at)
      SELECT 'Diensthandy ' || n, 'IT', 356938035643809 + n, 'Büro ' || (n % 7), 'Pflegekraft ' || (n % 90), 249.9,
        iif(n % 500, 'vorhanden', 'vermisst'), '2025-01-02 08:00:00', '2025-01-02 08:00:00' FROM numbers)");
  database.exec(benchmark::numbers(20000) + R"(INSERT INTO approval_queue (kind, status, payload_json, summary,
      created_at) SELECT 'service', iif(n % 20, 'applied', 'pending'), '{}', '45 min Grundpflege',
        datetime('2025-01-01', n || ' minutes') FROM numbers)");
  database.exec(benchmark::numbers(200000) + R"(INSERT INTO audit_log (action, entity_type, entity_id, changed_by,
      new_value, created_at) SELECT 'update', 'deployment', n, 'user', 'Einsatz bei Eva Muster, 45 min Grundpflege',
        datetime('2025-01-01', n || ' minutes') FROM numbers)");
}

// As a person starts it, with the window answering meanwhile.
void press(support::Screen& screen, const char* page, const char* button) {
  screen.open(page);
  benchmark::press(page, button);
}

void measure(support::Screen& screen) {
  const fs::path exports = data_dir::folder() / business::data_export::export_folder;
  fs::remove_all(exports);
  benchmark::time("the full export", [&] { press(screen, "data_export", "Export starten"); });
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  fmt::print("{:56}{:8} MB\n", "the most memory until now", usage.ru_maxrss / 1024);
  const fs::path document = fs::directory_iterator(exports)->path();
  benchmark::time("importing it again",
                  [&] { take(DataImporter::import_with_strategy(document, ConflictStrategy::Skip)); });
  fs::remove_all(exports);

  benchmark::time("a backup", [&] { press(screen, "backup", "Backup erstellen"); });
  const auto backup = take(BackupManager::list_backups()).at(0);
  benchmark::time("restoring it",
                  [&] { fs::remove(data_dir::folder() / take(BackupManager::restore_backup(backup))); });
  take(BackupManager::delete_backup(backup));

  benchmark::time("archiving everybody", [&] { press(screen, "archiving", "Alle Patienten archivieren"); });
  benchmark::time("purging those archives",
                  [] { take(business::archiving::Archiver::purge_expired(date::year(2999) / 1 / 1)); });
}

const bool added = benchmark::add({.name = "admin", .fill = fill, .measure = measure});

}  // namespace
