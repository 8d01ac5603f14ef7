#pragma once

#include <filesystem>

#include "base/result.h"

// What differs between operating systems.
namespace platform_utils {

// Opens a file in the application that the desktop has for it, and returns at once.
base::Result<> open_in_system_app(const std::filesystem::path& file);

}  // namespace platform_utils
