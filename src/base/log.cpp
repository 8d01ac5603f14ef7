#include "base/log.h"

#include <mutex>
#include <utility>

namespace base::log {
namespace {

std::mutex guard;
std::function<void(Level, const std::string&)> receiver;

}  // namespace

void record(Level level, const std::string& text) {
  const std::lock_guard lock(guard);
  if (receiver) receiver(level, text);
}

void send_to(std::function<void(Level, const std::string&)> next) {
  const std::lock_guard lock(guard);
  receiver = std::move(next);
}

}  // namespace base::log
