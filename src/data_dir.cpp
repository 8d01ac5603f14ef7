#include "data_dir.h"

#include <sys/stat.h>

#include <utility>

#include <fmt/format.h>

#include "base/environment.h"
#include "base/text.h"
#include "data_dir_detour.h"

namespace fs = std::filesystem;
using base::environment::readable;

namespace data_dir {
namespace {

std::optional<fs::path> DATA_ROOT;
std::optional<fs::path> DB_FILE_OVERRIDE;

// Where this platform keeps a user's data.
std::optional<fs::path> platform_root() {
  if (const auto data = readable("XDG_DATA_HOME"); data && fs::path(*data).is_absolute()) return *data;
  if (const auto home = readable("HOME"); home && fs::path(*home).is_absolute())
    return fs::path(*home) / ".local/share";
  return std::nullopt;
}

}  // namespace

std::optional<fs::path> read_override(const std::string& name) {
  auto value = readable(name.c_str());
  if (!value) value = readable(base::text::replace_all(name, "KESTROWANDELIN", "KESTTROWANDELIN").c_str());
  if (!value || !fs::path(*value).is_absolute()) return std::nullopt;
  return *value;
}

fs::path default_root() {
  if (const auto root = read_override("KESTROWANDELIN_DATA_ROOT")) return *root;
  if (const auto file = read_override("KESTROWANDELIN_DB"); file && file->has_relative_path())
    return file->parent_path();
  if (const auto local = readable("LOCALAPPDATA")) return fs::path(*local) / "Kestrowandelin";
  if (const auto profile = readable("USERPROFILE")) return fs::path(*profile) / "AppData" / "Local" / "Kestrowandelin";
  if (const auto data = platform_root()) return *data / "Kestrowandelin";
  return "kestrowandelin";
}

fs::path init() {
  if (DATA_ROOT) return *DATA_ROOT;
  std::error_code error;
  // Absolute, so that the path still names the folder once it is the current one.
  fs::path root = default_root();
  if (const fs::path absolute = fs::absolute(root, error); !error) root = absolute;
  // It holds the health of many people. One that somebody made for others too stays as it is.
  const mode_t usual = umask(077);
  fs::create_directories(root, error);
  umask(usual);
  if (error) {
    fmt::print(
        stderr,
        "[Kestrowandelin] Konnte den Datenordner nicht anlegen:\n  {}\n  Fehler: {}\n\nDer Ordner muss existieren "
        "und schreibbar sein, sonst kann die Datenbank nicht geöffnet werden.\n",
        root.string(), error.message());
    return root;
  }
  fs::current_path(root, error);
  if (error)
    fmt::print(stderr,
               "[Kestrowandelin] Hinweis: chdir nach {} fehlgeschlagen: {} (relative Pfade verwenden das "
               "Startverzeichnis).\n",
               root.string(), error.message());
  DATA_ROOT = root;
  return root;
}

std::optional<fs::path> root() { return DATA_ROOT; }

fs::path folder() { return DATA_ROOT ? *DATA_ROOT : default_root(); }

fs::path db_path() {
  if (DB_FILE_OVERRIDE) return *DB_FILE_OVERRIDE;
  if (const auto file = read_override("KESTROWANDELIN_DB")) return *file;
  return folder() / "kestrowandelin.db";
}

void set_db_file_override(const fs::path& file) {
  if (!DB_FILE_OVERRIDE) DB_FILE_OVERRIDE = file;
}

Detour::Detour(const fs::path& database)
    : root_(std::exchange(DATA_ROOT, database.parent_path())), database_(std::exchange(DB_FILE_OVERRIDE, database)) {
  std::error_code ignored;
  current_ = fs::current_path(ignored);
  fs::current_path(*DATA_ROOT, ignored);
}

Detour::~Detour() {
  DATA_ROOT = root_;
  DB_FILE_OVERRIDE = database_;
  std::error_code ignored;
  fs::current_path(current_, ignored);
}

}  // namespace data_dir
