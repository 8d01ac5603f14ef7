#include "desktop.h"
namespace desktop { int run(int, char**) { return 0; } }
