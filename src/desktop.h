#pragma once

namespace desktop {

// Tells in a window that there is no data folder, where there is a screen.
void show_no_folder();

// Opens the database and the windows, and runs until the last one closes. The process's exit code.
int run(int argc, char** argv);

}  // namespace desktop
