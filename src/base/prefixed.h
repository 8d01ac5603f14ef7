#pragma once

#include <string>

#include "base/result.h"

namespace base {

// The same result, whose error first says what was being done: prefixed("Fehler beim Laden: ", store.get_all()).
template <class T>
Result<T> prefixed(const std::string& doing, Result<T> result) {
  if (!result) result.error().text.insert(0, doing);
  return result;
}

}  // namespace base
