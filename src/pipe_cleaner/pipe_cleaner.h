#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

// The self-check. It works in throwaway folders and never opens the installation's database; only its two reports are
// written beside that.
namespace pipe_cleaner {

struct Report;

struct PipeCleanerOptions {
  std::uint32_t rounds = 1;
  bool gui = false;
  bool headless_safe = false;
  bool keep_running = false;
  bool walk = true;  // accepted for the scripts that pass it; it decides nothing

  bool operator==(const PipeCleanerOptions&) const = default;
};

// From the arguments after the subcommand. A later one overrides an earlier one, and what is no option is passed over.
PipeCleanerOptions read_options(std::span<const std::string> arguments);

// The two phases that open windows in this process are handed in, since the driver does not see the toolkit.
struct WindowPhases {
  std::function<void(Report&)> b, g;
};

struct Outcome {
  bool passed;
  std::string text;
};

Outcome run(PipeCleanerOptions options, const WindowPhases& window_phases);

}  // namespace pipe_cleaner
