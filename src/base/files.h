#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "base/result.h"

// Files that others collect or rely on. An error's text is the system's reason; the caller says what it was about.
namespace base::files {

Result<std::string> read(const std::filesystem::path& file);
// The same for what is too large to be held at once.
Result<> read_in_pieces(const std::filesystem::path& file, const std::function<void(std::string_view)>& use);

enum class Access { ordinary, secret };  // a secret is its owner's alone, from the first byte

// Writes beside the place and renames once all is on the disk: the name never stands for half a file, and a failure
// leaves what was there before.
Result<> write(const std::filesystem::path& file, std::string_view bytes, Access access = Access::ordinary);
// The same for what is too large to be held at once, or written by a library: `fill` gets an empty file.
Result<> write_with(const std::filesystem::path& file,
                    const std::function<Result<>(const std::filesystem::path& draft)>& fill,
                    Access access = Access::ordinary);
// The same for a file that must replace no other: it is called `before`, the time as "20260312_143005", `after`, and
// takes the next second that is free. Its path.
Result<std::filesystem::path> write_stamped(const std::filesystem::path& before, std::string_view after,
                                            const std::function<Result<>(const std::filesystem::path& draft)>& fill,
                                            Access access = Access::ordinary);
// Adds to a draft.
Result<> append(const std::filesystem::path& draft, std::string_view bytes);
// Drafts that a killed program left in the folder, an hour ago or earlier.
void remove_old_drafts(const std::filesystem::path& folder);

// With the folders above it. One that is there already is no error.
Result<> make_folder(const std::filesystem::path& folder);

// A name or number as a part of a file name: blanks, slashes, backslashes and control characters become "_".
std::string name_from(std::string_view text);

}  // namespace base::files
