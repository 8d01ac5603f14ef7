#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "base/result.h"

// Files that others collect or rely on. An error's text is the system's reason; the caller says what it was about.
namespace base::files {

Result<std::string> read(const std::filesystem::path& file);

enum class Access { ordinary, secret };  // a secret is its owner's alone, from the first byte

// Writes beside the place and renames once all is on the disk: the name never stands for half a file, and a failure
// leaves what was there before.
Result<> write(const std::filesystem::path& file, std::string_view bytes, Access access = Access::ordinary);
// The same for what is too large to be held at once, or written by a library: `fill` gets an empty file.
Result<> write_with(const std::filesystem::path& file,
                    const std::function<Result<>(const std::filesystem::path& draft)>& fill,
                    Access access = Access::ordinary);

// With the folders above it. One that is there already is no error.
Result<> make_folder(const std::filesystem::path& folder);

// A name or number as a part of a file name: blanks, slashes, backslashes and control characters become "_".
std::string name_from(std::string_view text);

}  // namespace base::files
