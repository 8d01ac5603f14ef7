#include "sync/db_sync.h"

#include <algorithm>

#include <fmt/format.h>
#include <glib.h>

#include "base/crypto.h"
#include "base/environment.h"
#include "base/log.h"
#include "base/text.h"
#include "data_dir.h"
#include "db/database.h"

namespace syncing {
namespace db_sync {
namespace {

constexpr char schema[] = R"(
CREATE TABLE IF NOT EXISTS sync_log (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    table_name TEXT NOT NULL,
    row_id INTEGER NOT NULL,
    operation TEXT NOT NULL,
    data TEXT,
    old_data TEXT,
    timestamp INTEGER NOT NULL,
    device_id TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS sync_row_meta (
    table_name TEXT NOT NULL,
    row_id INTEGER NOT NULL,
    ts INTEGER NOT NULL,
    device_id TEXT NOT NULL,
    seq INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (table_name, row_id)
);
CREATE TABLE IF NOT EXISTS sync_suppress (
    id INTEGER PRIMARY KEY,
    suppress INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS sync_state (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
);
INSERT OR IGNORE INTO sync_suppress (id, suppress) VALUES (1, 0);)";

// The tables of the process's first login: they are admitted beside the whitelist.
const std::vector<std::string>& SYNC_TABLES(const std::vector<std::string>& first_call) {
  static const std::vector<std::string> tables = first_call;
  return tables;
}

const std::string& DEVICE_ID() {
  static const std::string id = "dev-" + base::crypto::random_hex(8) + "-" + hostname();
  return id;
}

std::string literal(const std::string& text) { return "'" + base::text::replace_all(text, "'", "''") + "'"; }
std::string identifier(const std::string& name) { return '"' + base::text::replace_all(name, "\"", "\"\"") + '"'; }

bool plain_name(const std::string& name) {
  if (base::text::valid(name) != name) return false;
  for (const char* at = name.c_str(); *at; at = g_utf8_next_char(at))
    if (*at != '_' && !g_unichar_isalnum(g_utf8_get_char(at))) return false;
  return true;
}

// A row as a JSON object of all its columns. `row` is NEW or OLD.
std::string image(const std::vector<std::string>& columns, const std::string& row) {
  std::vector<std::string> members;
  for (const std::string& column : columns) members.push_back(literal(column) + ", " + row + "." + identifier(column));
  return "json_object(" + base::text::join(members, ", ") + ")";
}

void check_name(const std::string& table) {
  const auto holds = [&](const auto& names) { return std::find(names.begin(), names.end(), table) != names.end(); };
  if (!plain_name(table))
    throw base::Failure({fmt::format("Sicherheitsfehler: Tabellenname '{}' enthält ungültige Zeichen", table)});
  if (!holds(all_tables()) && !holds(SYNC_TABLES({})))
    throw base::Failure({fmt::format("Sicherheitsfehler: Tabelle '{}' ist nicht in der Sync-Whitelist", table)});
}

// One run of `init_for_user` on one database.
class DbSync {
 public:
  DbSync(std::filesystem::path file, std::string device_id)
      : file_(std::move(file)), device_id_(std::move(device_id)) {}

  db::Result<> capture(const std::vector<std::string>& tables) const;

 private:
  std::vector<std::string> table_columns(SQLite::Database& connection, const std::string& table) const;
  // `operation` is "insert", "update" or "delete".
  void create_trigger(SQLite::Database& connection, const std::string& table, const std::vector<std::string>& columns,
                      const std::string& operation) const;

  std::filesystem::path file_;
  std::string device_id_;
};

db::Result<> DbSync::capture(const std::vector<std::string>& tables) const {
  const auto opened = db::open_connection(file_);
  if (!opened) return base::fail("DB öffnen: " + opened.error().text, opened.error().code);
  SQLite::Database& connection = **opened;
  if (const auto made = db::attempt([&] { connection.exec(schema); }); !made)
    return base::fail("sync_log erstellen: " + made.error().text, made.error().code);

  return db::attempt([&] {
    for (const std::string& table : tables) {
      check_name(table);
      if (!db::has_table(connection, table)) {
        base::log::warning(fmt::format("[Sync/DB] Tabelle '{}' existiert nicht – überspringe Trigger", table));
        continue;
      }
      const std::vector<std::string> columns = table_columns(connection, table);
      if (std::find(columns.begin(), columns.end(), "id") == columns.end()) {
        base::log::warning(fmt::format("[Sync/DB] Tabelle '{}' hat keine id-Spalte – überspringe Trigger", table));
        continue;
      }
      // All three or none: a table with a part of its triggers would log half a history.
      db::Transaction together(connection);
      for (const char* operation : {"insert", "update", "delete"})
        create_trigger(connection, table, columns, operation);
      together.commit();
    }
  });
}

std::vector<std::string> DbSync::table_columns(SQLite::Database& connection, const std::string& table) const {
  return db::attempt([&] {
           std::vector<std::string> columns;
           SQLite::Statement rows = db::query(connection, "SELECT name FROM pragma_table_info(?1)", table);
           while (rows.executeStep())
             if (auto name = db::readable_value_at<std::string>(rows, 0)) columns.push_back(std::move(*name));
           return columns;
         })
      .value_or(std::vector<std::string>());
}

void DbSync::create_trigger(SQLite::Database& connection, const std::string& table,
                            const std::vector<std::string>& columns, const std::string& operation) const {
  const std::string trigger = identifier("sync_trg_" + table + "_" + operation);
  const std::string event = operation == "insert" ? "INSERT" : operation == "update" ? "UPDATE" : "DELETE";
  const std::string row = operation == "delete" ? "OLD" : "NEW";
  const auto made = db::attempt([&] {
    connection.exec("DROP TRIGGER IF EXISTS " + trigger);
    // The upsert, not INSERT OR REPLACE: the conflict rule of the statement that fires the trigger would override it.
    connection.exec(fmt::format(
        R"(CREATE TRIGGER {trigger} AFTER {event} ON {table} WHEN (SELECT suppress FROM sync_suppress WHERE id = 1) = 0
BEGIN
INSERT INTO sync_log (table_name, row_id, operation, data, old_data, timestamp, device_id)
VALUES ({name}, {row}.id, {operation}, {after}, {before}, strftime('%s','now'), {device});
INSERT INTO sync_row_meta (table_name, row_id, ts, device_id, seq)
VALUES ({name}, {row}.id, strftime('%s','now'), {device}, last_insert_rowid())
ON CONFLICT(table_name, row_id) DO UPDATE SET ts = excluded.ts, device_id = excluded.device_id, seq = excluded.seq;
END)",
        fmt::arg("trigger", trigger), fmt::arg("event", event), fmt::arg("table", identifier(table)),
        fmt::arg("name", literal(table)), fmt::arg("row", row), fmt::arg("operation", literal(operation)),
        fmt::arg("after", operation == "delete" ? "NULL" : image(columns, "NEW")),
        fmt::arg("before", operation == "insert" ? "NULL" : image(columns, "OLD")),
        fmt::arg("device", literal(device_id_))));
  });
  if (!made)
    throw base::Failure({fmt::format("Trigger {} {}: {}", event, table, made.error().text), made.error().code});
}

}  // namespace

const std::vector<std::string>& all_tables() {
  static const std::vector<std::string> tables = {
      "patients",    "staff",          "payers",   "care_services",    "deployments",
      "medications", "prescriptions",  "invoices", "sis_records",      "wound_records",
      "budgets",     "shifts",         "pinnwand", "patient_contacts", "patient_absences",
      "tasks",       "inventory_items"};
  return tables;
}

void init_for_user(const std::vector<std::string>& tables) {
  SYNC_TABLES(tables);
  if (const auto captured = DbSync(data_dir::db_path(), DEVICE_ID()).capture(tables)) {
    base::log::information(fmt::format("[Sync/DB] sync_log initialisiert, {} Tabellen überwacht", tables.size()));
  } else {
    base::log::warning(fmt::format("[Sync/DB] init_for_user fehlgeschlagen: {}", captured.error().text));
  }
}

}  // namespace db_sync

std::string hostname() {
  for (const char* variable : {"HOSTNAME", "COMPUTERNAME"})
    if (const auto name = base::environment::readable(variable)) return *name;
  // Desktops seldom pass the variables on; the system knows its name all the same.
  const std::string name = base::text::valid(g_get_host_name());
  return name.empty() || name == "localhost" ? "Unbekanntes Gerät" : name;
}

}  // namespace syncing
