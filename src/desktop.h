#pragma once

namespace desktop {

// Opens the database and the windows, and runs until the last one closes. The process's exit code.
int run(int argc, char** argv);

}  // namespace desktop
