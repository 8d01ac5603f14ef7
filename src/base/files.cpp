#include "base/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <system_error>

#include <glib.h>

#include "base/dates.h"

namespace base::files {
namespace {

tl::unexpected<Error> system_failure() { return fail(std::generic_category().message(errno)); }

// Opens the file for one piece of work. Closing can be the first to tell of a full disk.
Result<> with_open(const std::filesystem::path& file, int flags, const std::function<Result<>(int)>& work) {
  const int descriptor = open(file.c_str(), flags | O_CLOEXEC);
  if (descriptor < 0) return system_failure();
  const Result<> done = work(descriptor);
  if (close(descriptor) != 0 && done) return system_failure();
  return done;
}

Result<> flush(const std::filesystem::path& file) {
  return with_open(file, O_RDONLY,
                   [](int descriptor) { return fsync(descriptor) == 0 ? Result<>() : system_failure(); });
}

// Hidden, so that whoever collects the folder's files passes it over.
constexpr std::string_view draft_prefix = ".entwurf-";

using Step = std::function<Result<>(const std::filesystem::path& draft)>;

Result<> write_draft(const std::filesystem::path& beside, const Step& fill, const Step& name, Access access) {
  const std::filesystem::path folder = beside.has_parent_path() ? beside.parent_path() : ".";
  std::string draft = (folder / draft_prefix).string() + "XXXXXX";
  const int descriptor = g_mkstemp_full(draft.data(), O_WRONLY | O_CLOEXEC, access == Access::secret ? 0600 : 0666);
  if (descriptor < 0) return system_failure();
  close(descriptor);

  const Result<> done = fill(draft).and_then([&] { return flush(draft); }).and_then([&] { return name(draft); });
  if (!done) {
    unlink(draft.c_str());
    return done;
  }
  static_cast<void>(flush(folder));  // some file systems cannot, and the file is whole either way
  return {};
}

// Fails with EEXIST where the name is taken.
bool rename_to_free(const std::filesystem::path& from, const std::filesystem::path& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  if (errno != EINVAL && errno != ENOSYS) return false;
  // Network drives cannot look and rename in one step.
  if (access(to.c_str(), F_OK) != 0) return rename(from.c_str(), to.c_str()) == 0;
  errno = EEXIST;
  return false;
}

}  // namespace

Result<std::string> read(const std::filesystem::path& file) {
  std::string bytes;
  return read_in_pieces(file, [&](std::string_view piece) { bytes += piece; }).map([&] { return std::move(bytes); });
}

Result<> read_in_pieces(const std::filesystem::path& file, const std::function<void(std::string_view)>& use) {
  return with_open(file, O_RDONLY, [&](int descriptor) -> Result<> {
    std::array<char, 65536> piece;
    while (const ssize_t count = ::read(descriptor, piece.data(), piece.size())) {
      if (count < 0 && errno != EINTR) return system_failure();
      if (count > 0) use({piece.data(), static_cast<std::size_t>(count)});
    }
    return {};
  });
}

Result<> write(const std::filesystem::path& file, std::string_view bytes, Access access) {
  return write_with(
      file, [&](const std::filesystem::path& draft) { return append(draft, bytes); }, access);
}

Result<> write_with(const std::filesystem::path& file, const Step& fill, Access access) {
  const auto replace = [&](const std::filesystem::path& draft) {
    return rename(draft.c_str(), file.c_str()) == 0 ? Result<>() : system_failure();
  };
  return write_draft(file, fill, replace, access);
}

Result<std::filesystem::path> write_stamped(const std::filesystem::path& before, std::string_view after,
                                            const Step& fill, Access access) {
  dates::DateTime time = dates::now();
  std::filesystem::path file;
  const auto take_free_name = [&](const std::filesystem::path& draft) -> Result<> {
    for (;; time += std::chrono::seconds(1)) {
      file = before.string() + dates::stamp(time) + std::string(after);
      if (rename_to_free(draft, file)) return {};
      if (errno != EEXIST) return system_failure();
    }
  };
  return write_draft(before, fill, take_free_name, access).map([&] { return file; });
}

Result<> append(const std::filesystem::path& draft, std::string_view bytes) {
  return with_open(draft, O_WRONLY | O_APPEND, [&](int descriptor) -> Result<> {
    while (!bytes.empty()) {
      const ssize_t count = ::write(descriptor, bytes.data(), bytes.size());
      if (count < 0 && errno != EINTR) return system_failure();
      if (count > 0) bytes.remove_prefix(static_cast<std::size_t>(count));
    }
    return {};
  });
}

void remove_old_drafts(const std::filesystem::path& folder) {
  const auto an_hour_ago = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
  std::error_code unlisted, unreadable;
  for (std::filesystem::directory_iterator at(folder, unlisted), end; at != end; at.increment(unlisted)) {
    if (!at->path().filename().string().starts_with(draft_prefix)) continue;
    if (at->last_write_time(unreadable) < an_hour_ago && !unreadable) unlink(at->path().c_str());
  }
}

Result<> make_folder(const std::filesystem::path& folder) {
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) return fail(error.message());
  return {};
}

std::string name_from(std::string_view text) {
  std::string name(text);
  for (char& byte : name) {
    if (byte == ' ' || byte == '/' || byte == '\\' || g_ascii_iscntrl(byte)) byte = '_';
  }
  return name;
}

}  // namespace base::files
