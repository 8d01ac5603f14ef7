#pragma once

#include "data_dir.h"
#include "db/database.h"

namespace db {

// Opens every store once, so that all tables stand before anything reads, refers to or captures them. A new store adds
// its line here.
Result<> open_all_stores(const std::filesystem::path& file = data_dir::db_path());

}  // namespace db
