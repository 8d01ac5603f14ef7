#pragma once

#include <filesystem>
#include <string>

#include "base/environment.h"
#include "base/files.h"

namespace support {

// A shell script that is found from now on in place of the installed program of that name.
inline void stand_in(const std::filesystem::path& program, const std::string& commands) {
  base::take(base::files::write(program, "#!/bin/sh\n" + commands + "\n"));
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  setenv("PATH", (program.parent_path().string() + ":" + base::environment::value("PATH")).c_str(), 1);
}

}  // namespace support
