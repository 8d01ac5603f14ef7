#pragma once

#include <filesystem>
#include <string>

#include "base/result.h"

// What differs between operating systems.
namespace platform_utils {

// Opens a file in the application that the desktop has for it, and returns at once.
base::Result<> open_in_system_app(const std::filesystem::path& file);
// The same for an address that begins with its scheme, such as "mailto:".
base::Result<> open_link(std::string address);

// Where the program was started with standard input, output or error closed, the next file or socket would get that
// number, and our messages with it. After this call the null device has it.
void occupy_standard_streams();

// fmt::print throws where standard error cannot be written, as on a full disk, and waits where nobody reads it. After
// this call such a message is lost, and not the end of the program.
void drop_unwritable_messages();

}  // namespace platform_utils
