#include "db/restore_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "data_dir.h"

namespace db::restore_lock {
namespace {

base::Result<Held> lock_folder(int kind, const char* refusal) {
  const int folder = open(data_dir::folder().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  Held held(nullptr, [folder](const void*) { close(folder); });
  // Some network drives cannot lock a folder, and that is no reason to stop working.
  if (flock(folder, kind | LOCK_NB) != 0 && errno == EWOULDBLOCK) return base::fail(refusal);
  return held;
}

}  // namespace

base::Result<Held> keep_restores_out() {
  return lock_folder(LOCK_SH,
                     "Gerade wird eine Datensicherung wiederhergestellt. Bitte warten Sie, bis das fertig ist.");
}

base::Result<Held> keep_others_out() {
  return lock_folder(LOCK_EX,
                     "Gerade läuft eine Abrechnung, ein Import, eine Übermittlung oder eine Umbenennung. "
                     "Bitte warten Sie, bis sie fertig ist.");
}

}  // namespace db::restore_lock
