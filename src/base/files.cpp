#include "base/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <system_error>

#include <glib.h>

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

}  // namespace

Result<std::string> read(const std::filesystem::path& file) {
  std::string bytes;
  const auto take_all = [&](int descriptor) -> Result<> {
    std::array<char, 65536> piece;
    while (const ssize_t count = ::read(descriptor, piece.data(), piece.size())) {
      if (count < 0 && errno != EINTR) return system_failure();
      if (count > 0) bytes.append(piece.data(), static_cast<std::size_t>(count));
    }
    return {};
  };
  return with_open(file, O_RDONLY, take_all).map([&] { return std::move(bytes); });
}

Result<> write(const std::filesystem::path& file, std::string_view bytes, Access access) {
  const auto put_all = [&](int descriptor) -> Result<> {
    while (!bytes.empty()) {
      const ssize_t count = ::write(descriptor, bytes.data(), bytes.size());
      if (count < 0 && errno != EINTR) return system_failure();
      if (count > 0) bytes.remove_prefix(static_cast<std::size_t>(count));
    }
    return {};
  };
  return write_with(
      file, [&](const std::filesystem::path& draft) { return with_open(draft, O_WRONLY, put_all); }, access);
}

Result<> write_with(const std::filesystem::path& file,
                    const std::function<Result<>(const std::filesystem::path& draft)>& fill, Access access) {
  const std::filesystem::path folder = file.has_parent_path() ? file.parent_path() : ".";
  // Hidden, so that whoever collects the folder's files passes it over.
  std::string draft = (folder / ".entwurf-XXXXXX").string();
  const int descriptor = g_mkstemp_full(draft.data(), O_WRONLY | O_CLOEXEC, access == Access::secret ? 0600 : 0666);
  if (descriptor < 0) return system_failure();
  close(descriptor);

  Result<> done = fill(draft).and_then([&] { return flush(draft); });
  if (done && rename(draft.c_str(), file.c_str()) != 0) done = system_failure();
  if (!done) {
    unlink(draft.c_str());
    return done;
  }
  static_cast<void>(flush(folder));  // some file systems cannot, and the file is whole either way
  return {};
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
