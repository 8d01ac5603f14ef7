#pragma once

#include <filesystem>
#include <string_view>

#include "db/kim_registry.h"

// The two ways into the address book for KIM mail. An error names its step.
namespace business::kim_registry {

using db::kim_registry::KimContact;
using db::kim_registry::KimRegistry;

// Asks the directory service who has that Telematik-ID.
base::Result<> add_from_directory(std::string_view telematik_id);

// Takes every payer that the insurers' file names, and says how many they are.
base::Result<std::size_t> import_payers(const std::filesystem::path& file);

}  // namespace business::kim_registry
