#pragma once

#include <string>
#include <vector>

#include "data_dir.h"
#include "db/database.h"

// The namespace is not called `sync`, since POSIX has a function of that name.
//
// Change capture: triggers note every change of the synchronised tables in `sync_log`, whoever makes it.
namespace syncing::db_sync {

// Makes the triggers of these tables anew, with this process's device id and the tables' current columns. A login goes
// on whatever happens here; what went wrong stands in the log.
void init_for_user(const std::vector<std::string>& tables);

class DbSync {
 public:
  DbSync(std::filesystem::path file, std::string device_id)
      : file_(std::move(file)), device_id_(std::move(device_id)) {}

  db::Result<> capture(const std::vector<std::string>& tables) const;
  std::vector<std::string> table_columns(SQLite::Database& connection, const std::string& table) const;
  // `operation` is "insert", "update" or "delete".
  void create_trigger(SQLite::Database& connection, const std::string& table, const std::vector<std::string>& columns,
                      const std::string& operation) const;

 private:
  std::filesystem::path file_;
  std::string device_id_;
};

}  // namespace syncing::db_sync

namespace syncing {

std::string hostname();

}  // namespace syncing
