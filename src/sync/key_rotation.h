#pragma once

#include <filesystem>
#include <string>

#include "base/result.h"

namespace syncing::key_rotation {

// Replaces the installation's key, wholly or not at all; the id of the new one. The history is encrypted under the
// token of the user who rotates, and is plain where that is empty. No retired key leaves the database: a history that
// this user cannot read is kept under its own keys, with "_" and the id of the key retired now behind them.
base::Result<std::string> rotate_encryption_key_local(const std::filesystem::path& file, const std::string& token,
                                                      const std::string& rotated_by);

// The current key in a line, for people.
std::string describe_key();

}  // namespace syncing::key_rotation
