#pragma once

#include <exception>
#include <string>
#include <type_traits>
#include <utility>

// Declared before the library defines it, so that the compiler warns of a result which nobody looks at.
namespace tl {
template <class T, class E>
class [[nodiscard]] expected;
}

#include <tl/expected.hpp>

namespace base {

// What went wrong, in words that a person may read.
struct Error {
  std::string text;
  int code = 0;  // SQLite's extended result code, where the database said no
};

template <class T = void>
using Result = tl::expected<T, Error>;

inline tl::unexpected<Error> fail(std::string text, int code = 0) {
  return tl::unexpected<Error>(Error{std::move(text), code});
}

// The same result, whose error first says what was being done: prefixed("Fehler beim Laden: ", store.get_all()).
template <class T>
Result<T> prefixed(const std::string& doing, Result<T> result) {
  if (!result) result.error().text.insert(0, doing);
  return result;
}

// What `take` throws. It never leaves the module: `db::attempt` turns it back into the error.
class Failure : public std::exception {
 public:
  explicit Failure(Error error) : error_(std::move(error)) {}
  const char* what() const noexcept override { return error_.text.c_str(); }
  const Error& error() const { return error_; }

 private:
  Error error_;
};

// The value of a result, inside a `db::attempt`: a failed step ends the whole attempt with its error.
template <class T>
T take(Result<T> result) {
  if (!result) throw Failure(std::move(result.error()));
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// The same, with words before the error that say what the step was about.
template <class T>
T take(Result<T> result, const std::string& prefix) {
  return take(prefixed(prefix, std::move(result)));
}

}  // namespace base
