#pragma once

#include <span>
#include <string>

// "kestrowandelin tp5 …": the data exchange without a window. Everything it says goes to standard output.
namespace gkv::cli {

// Takes what follows "tp5" and gives the exit code.
int run(std::span<const std::string> arguments);

}  // namespace gkv::cli
