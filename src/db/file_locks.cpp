#include "db/file_locks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include <sqlite3.h>

namespace db::file_locks {
namespace {

// SQLite locks bytes of a database behind its first gigabyte: two for writers, then the range that every reader shares.
// The bytes that it locks of a "-shm" file are near the start.
constexpr off_t first_byte = 0x40000000, first_of_readers = first_byte + 2;

// Holds all locks of this process on one database. SQLite sorts out by itself which of the connections has what, and
// takes a lock on one that another gives back; on files of their own, they would keep each other out.
struct Holder {
  int descriptor;
  bool reads = false;
};

int open_again(int descriptor) {
  // Whoever came first may only read, and the next one write.
  const int again = open(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), O_RDWR | O_CLOEXEC);
  return again < 0 ? fcntl(descriptor, F_DUPFD_CLOEXEC, 0) : again;
}

int lock_database(int descriptor, struct flock& wanted) {
  // Never destroyed: connections may still close when the process ends.
  static auto& guard = *new std::mutex;
  static auto& holders = *new std::map<std::pair<dev_t, ino_t>, Holder>;

  struct stat file;
  if (fstat(descriptor, &file) != 0) return -1;
  const std::scoped_lock turn(guard);
  auto holder = holders.find({file.st_dev, file.st_ino});
  if (holder == holders.end()) {
    if (wanted.l_type == F_UNLCK) return 0;
    const int own = open_again(descriptor);
    if (own < 0) return -1;
    holder = holders.emplace(std::pair(file.st_dev, file.st_ino), Holder{own}).first;
  }

  const int result = fcntl(holder->second.descriptor, F_OFD_SETLK, &wanted);
  const int error = errno;
  const bool locked = result == 0 && wanted.l_type != F_UNLCK;
  if (result == 0 && (wanted.l_len == 0 || wanted.l_start >= first_of_readers)) holder->second.reads = locked;
  // Without the readers' range, SQLite keeps another byte only on its way there. An open file that is deleted would
  // go on taking its room.
  if (!locked && !holder->second.reads) {
    close(holder->second.descriptor);
    holders.erase(holder);
  }
  errno = error;
  return result;
}

// Stands in for the system's `fcntl`, of which SQLite uses nothing but locks here.
int lock(int descriptor, int command, ...) {
  va_list rest;
  va_start(rest, command);
  auto* wanted = va_arg(rest, struct flock*);
  va_end(rest);
  if (command != F_SETLK && command != F_GETLK) return fcntl(descriptor, command, wanted);
  wanted->l_pid = 0;  // or the system refuses
  // It asks only for bytes that none of its connections has locked.
  if (command == F_GETLK) return fcntl(descriptor, F_OFD_GETLK, wanted);
  // A "-shm" file is open once for all connections.
  const bool beside_database = wanted->l_len > 0 && wanted->l_start < first_byte;
  return beside_database ? fcntl(descriptor, F_OFD_SETLK, wanted) : lock_database(descriptor, *wanted);
}

}  // namespace

void outlast_other_readers() {
  sqlite3_vfs* files = sqlite3_vfs_find(nullptr);
  files->xSetSystemCall(files, "fcntl", reinterpret_cast<sqlite3_syscall_ptr>(&lock));
}

}  // namespace db::file_locks
