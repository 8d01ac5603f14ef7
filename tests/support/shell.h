#pragma once

#include <sys/wait.h>

#include <array>
#include <cstdio>
#include <string>

namespace support {

struct Outcome {
  int code;
  std::string output;  // standard output
};

// Runs a command line to its end: the program itself, or an independent one that reads back what it wrote.
inline Outcome shell(const std::string& command) {
  FILE* program = popen(command.c_str(), "r");
  std::string output;
  for (std::array<char, 4096> part; const std::size_t read = fread(part.data(), 1, part.size(), program);)
    output.append(part.data(), read);
  return {WEXITSTATUS(pclose(program)), output};
}

}  // namespace support
