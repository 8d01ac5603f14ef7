#pragma once

#include <string>
#include <string_view>

// What a Flatpak sandbox tells the program that runs in it.
namespace business::flatpak_info {

struct FlatpakInfo {
  std::string version;  // these two may be empty
  std::string runtime;
  std::string data_folder;
};

// Lines of "key = value". Sections are not told apart, and of a repeated key the first counts.
FlatpakInfo parse(std::string_view text);
// A file that cannot be read tells nothing.
FlatpakInfo read();

}  // namespace business::flatpak_info
