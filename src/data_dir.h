#pragma once

#include <filesystem>
#include <optional>
#include <string>

// Where the data folder and the database file are. Nothing else in the program names them.
namespace data_dir {

// The absolute path that a variable holds, or its twin with the misspelt product name when it is unset.
std::optional<std::filesystem::path> read_override(const std::string& variable);

// The data folder that the environment asks for.
std::filesystem::path default_root();

// Creates the data folder, for its owner alone, enters it and remembers it. Where it cannot be created, standard error
// says why, and `root` stays empty.
std::filesystem::path init();

// The data folder, once `init` has run.
std::optional<std::filesystem::path> root();

// The data folder, whether or not `init` has run.
std::filesystem::path folder();

std::filesystem::path db_path();

// The database file named on the command line. Only the first call counts.
void set_db_file_override(const std::filesystem::path& file);

}  // namespace data_dir
