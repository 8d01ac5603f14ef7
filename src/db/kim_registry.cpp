#include "db/kim_registry.h"

#include "base/digits.h"

namespace db::kim_registry {

Result<KimRegistry> KimRegistry::open(const std::filesystem::path& file) {
  return attempt([&] {
    KimRegistry store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS kim_addresses (
    telematik_id TEXT PRIMARY KEY,
    name TEXT NOT NULL DEFAULT '',
    organization TEXT NOT NULL DEFAULT '',
    contact_type TEXT NOT NULL DEFAULT '',
    kim_address TEXT NOT NULL DEFAULT '',
    ik_number TEXT NOT NULL DEFAULT '',
    domain_id TEXT NOT NULL DEFAULT '',
    verified_at TEXT NOT NULL DEFAULT ''
);)");
    return store;
  });
}

Result<std::vector<KimContact>> KimRegistry::find(const std::string& text) const {
  return attempt([&] {
    return read_all<KimContact>(
        query(*connection_,
              "SELECT * FROM kim_addresses WHERE ik_number=?1 OR name LIKE ?2 OR organization LIKE ?2 ORDER BY name",
              base::digits::without_blanks(text), "%" + text + "%"));
  });
}

Result<> KimRegistry::upsert(const KimContact& contact) {
  static const std::string sql = replace_into("kim_addresses", columns_of<KimContact>());
  return attempt([&] { execute_with(*connection_, sql, contact); });
}

Result<> KimRegistry::upsert_each(const std::vector<KimContact>& contacts) {
  return attempt([&] {
    Transaction one_write(*connection_);  // for speed alone
    Result<> stored;
    for (const KimContact& contact : contacts)
      if (!(stored = upsert(contact))) break;
    const Result<> committed = attempt([&] { one_write.commit(); });
    take(stored ? committed : stored);
  });
}

}  // namespace db::kim_registry
