#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

#include "data_dir.h"
#include "db/database.h"

namespace support {

// A data folder of the test's own, which goes with it. The program's default database lies in it.
class DataFolder {
 public:
  DataFolder() {
    std::string pattern = (std::filesystem::temp_directory_path() / "kestrowandelin-test-XXXXXX").string();
    path_ = mkdtemp(pattern.data());
    setenv("KESTROWANDELIN_DATA_ROOT", path_.c_str(), 1);
    unsetenv("KESTROWANDELIN_DB");
  }
  ~DataFolder() {
    std::error_code gone;
    std::filesystem::remove_all(path_, gone);
  }
  DataFolder(const DataFolder&) = delete;
  DataFolder& operator=(const DataFolder&) = delete;

  const std::filesystem::path& path() const { return path_; }

  // A connection beside the program's own, to prepare and to look.
  SQLite::Database database() const {
    SQLite::Database connection(data_dir::db_path().string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
    connection.setBusyTimeout(5000);
    return connection;
  }

 private:
  std::filesystem::path path_;
};

// The program that was built with these tests.
inline std::string program() {
  return (std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "kestrowandelin").string();
}

// The first column of the first row as text; "NULL" where there is none.
inline std::string value(SQLite::Database& connection, const std::string& sql) {
  SQLite::Statement row(connection, sql);
  return row.executeStep() && !row.isColumnNull(0) ? row.getColumn(0).getString() : "NULL";
}

}  // namespace support
