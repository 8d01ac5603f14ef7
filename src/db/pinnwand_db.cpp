#include "db/pinnwand_db.h"

namespace db::pinnwand_db {
namespace {

void save(SQLite::Database& connection, const PinnwandEntry& entry) {
  execute_with(connection, replace_into("pinnwand", columns_of<PinnwandEntry>()), entry);
}

std::vector<PinnwandEntry> read_readable(SQLite::Statement rows) {
  const Reader<PinnwandEntry> reader(rows);
  std::vector<PinnwandEntry> entries;
  while (rows.executeStep())
    if (auto entry = attempt([&] { return reader.read(); })) entries.push_back(std::move(*entry));
  return entries;
}

}  // namespace

Result<PinnwandDb> PinnwandDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    PinnwandDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS pinnwand (
                id TEXT PRIMARY KEY NOT NULL,
                type TEXT NOT NULL,
                category TEXT NOT NULL,
                title TEXT NOT NULL,
                description TEXT NOT NULL DEFAULT '',
                location TEXT NOT NULL DEFAULT '',
                contact_name TEXT NOT NULL DEFAULT '',
                contact_email TEXT NOT NULL DEFAULT '',
                contact_phone TEXT NOT NULL DEFAULT '',
                contact_website TEXT NOT NULL DEFAULT '',
                created_at TEXT NOT NULL DEFAULT (datetime('now')),
                server_id TEXT NOT NULL DEFAULT ''
            );)");
    add_missing_column(*store.connection_, "pinnwand", "server_id TEXT NOT NULL DEFAULT ''");
    return store;
  });
}

Result<> PinnwandDb::save_listing(const PinnwandEntry& entry) {
  return attempt([&] { save(*connection_, entry); });
}

Result<> PinnwandDb::save_fetched(const std::vector<PinnwandEntry>& entries) {
  return attempt([&] {
    Transaction all_or_none(*connection_);
    for (const PinnwandEntry& entry : entries) {
      const auto stored = read_readable(query(*connection_, "SELECT * FROM pinnwand WHERE id = ?1", entry.id));
      // An unchanged post is not written again: each write would add to the log of changes.
      if (stored.empty() || (stored[0].server_id == entry.id && stored[0] != entry)) save(*connection_, entry);
    }
    all_or_none.commit();
  });
}

Result<bool> PinnwandDb::set_server_id(const std::string& id, const std::string& server_id) {
  return attempt(
      [&] { return execute(*connection_, "UPDATE pinnwand SET server_id = ?2 WHERE id = ?1", id, server_id) > 0; });
}

Result<std::vector<PinnwandEntry>> PinnwandDb::load_listings() const {
  return attempt([&] { return read_readable(query(*connection_, "SELECT * FROM pinnwand ORDER BY created_at DESC")); });
}

Result<std::vector<PinnwandEntry>> PinnwandDb::load_unsent() const {
  return attempt([&] {
    return read_readable(query(*connection_, "SELECT * FROM pinnwand WHERE server_id = '' ORDER BY created_at DESC"));
  });
}

}  // namespace db::pinnwand_db
