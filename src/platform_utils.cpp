#include "platform_utils.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <string>

#include <glib.h>

namespace platform_utils {

base::Result<> open_in_system_app(const std::filesystem::path& file) {
  // Absolute, so that no file name is taken for an option.
  std::error_code unreadable;
  std::string path = std::filesystem::absolute(file, unreadable).string();
  if (unreadable) return base::fail(unreadable.message());
  return open_link(std::move(path));
}

base::Result<> open_link(std::string address) {
  std::string opener = "xdg-open";
  std::array<char*, 3> command = {opener.data(), address.data(), nullptr};
  const auto flags = static_cast<GSpawnFlags>(G_SPAWN_SEARCH_PATH | G_SPAWN_STDOUT_TO_DEV_NULL);
  GError* error = nullptr;
  // GLib starts it through a child of its own and reaps that one, so nobody has to wait for the application.
  if (g_spawn_async(nullptr, command.data(), nullptr, flags, nullptr, nullptr, nullptr, &error)) return {};
  std::string reason = error->message;
  g_error_free(error);
  return base::fail(std::move(reason));
}

void occupy_standard_streams() {
  // Opening takes the lowest free number.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
}

void drop_unwritable_messages() {
  cookie_io_functions_t functions{};
  functions.write = [](void*, const char* text, std::size_t size) {
    // A pipe that nobody empties would hold the window for ever.
    constexpr int milliseconds = 20;
    pollfd stream{.fd = STDERR_FILENO, .events = POLLOUT, .revents = 0};
    const bool has_room = poll(&stream, 1, milliseconds) > 0;
    [[maybe_unused]] const ssize_t written = has_room ? write(STDERR_FILENO, text, size) : 0;
    return static_cast<ssize_t>(size);
  };
  std::FILE* forgiving = fopencookie(nullptr, "w", functions);
  if (!forgiving) return;
  std::setvbuf(forgiving, nullptr, _IONBF, 0);
  forgiving->_fileno = STDERR_FILENO;  // GLib writes to no stream without a descriptor
  stderr = forgiving;
}

}  // namespace platform_utils
