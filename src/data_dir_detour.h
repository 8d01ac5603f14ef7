#pragma once

#include <filesystem>
#include <optional>

// Apart from data_dir.h, which everybody includes: only the self-check may move the data folder.
namespace data_dir {

// While it lives, this file is the database, and its folder is the data folder and the current one, whatever the
// command line and the environment say. No worker may be running when it begins or ends.
class Detour {
 public:
  explicit Detour(const std::filesystem::path& database);
  ~Detour();
  Detour(const Detour&) = delete;
  Detour& operator=(const Detour&) = delete;

 private:
  std::optional<std::filesystem::path> root_, database_;
  std::filesystem::path current_;
};

}  // namespace data_dir
