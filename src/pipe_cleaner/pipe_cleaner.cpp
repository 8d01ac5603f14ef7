#include "pipe_cleaner/pipe_cleaner.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include <fmt/format.h>

#include "base/environment.h"
#include "base/numbers.h"
#include "data_dir.h"
#include "pipe_cleaner/phases.h"
#include "version.h"

namespace pipe_cleaner {
namespace {

const char* on_or_off(bool flag) { return flag ? "on" : "off"; }

bool is_set(const char* variable) { return !base::environment::value(variable).empty(); }

Sandbox main_sandbox() {
  Sandbox sandbox = base::take(Sandbox::create(fmt::format("kx-pipe-cleaner-{}-", getpid())));
  base::take(init_schema(sandbox.file()), "init schema: ");
  return sandbox;
}

void run_sandbox_phases(Report& report, std::uint32_t rounds) {
  const auto sandbox = db::attempt(main_sandbox);
  if (!sandbox) {
    report.line(Status::fail, "Sandbox", "could not create throwaway DB: " + sandbox.error().text);
    for (const char* phase : {phase_f, phase_h}) report.line(Status::skip, phase, "no sandbox DB");
    return;
  }
  // A sandbox that no longer opens, or a thread that does not start, ends these phases and not the report.
  const auto ran = db::attempt([&] {
    run_phase_c(report, *sandbox, rounds);
    run_phase_d(report, *sandbox, rounds);
    run_phase_f(report);
    run_phase_h(report, *sandbox, rounds);
  });
  if (!ran) report.line(Status::fail, "Sandbox", ran.error().text);
}

std::filesystem::path report_folder() {
  const std::filesystem::path database = data_dir::db_path();
  return database.has_parent_path() && database.has_relative_path() ? database.parent_path() : temporary_folder();
}

}  // namespace

PipeCleanerOptions read_options(std::span<const std::string> arguments) {
  PipeCleanerOptions options;
  for (const std::string& argument : arguments) {
    if (argument == "--gui" || argument == "--no-gui") options.gui = argument == "--gui";
    if (argument == "--walk" || argument == "--no-walk") options.walk = argument == "--walk";
    if (argument == "--keep-running") options.keep_running = true;
    if (argument == "--headless-safe") options.headless_safe = true;
  }
  if (const auto option = std::ranges::find(arguments, "--rounds"); arguments.end() - option > 1)
    options.rounds = std::max(base::numbers::parse<std::uint32_t>(option[1]).value_or(1), 1u);
  return options;
}

Outcome run(PipeCleanerOptions options, const WindowPhases& window_phases) {
  Report report;
  say(fmt::format("{0:═<18} PIPE CLEANER (v{1}) {0:═<18}\n", "", version::number));
  say(fmt::format("  GUI phases: {}   Chaos rounds: {}   Headless-safe: {}\n", on_or_off(options.gui), options.rounds,
                  on_or_off(options.headless_safe)));

  if (options.gui)
    run_phase_a(report);
  else
    report.line(Status::skip, phase_a, "skipped (headless / --no-gui)");

  if (options.headless_safe)
    report.line(Status::skip, phase_b, "skipped (--headless-safe)");
  else
    window_phases.b(report);

  run_sandbox_phases(report, options.rounds);

  if (options.gui) {
    run_phase_e(report);
    if (is_set("WAYLAND_DISPLAY") || is_set("DISPLAY"))
      window_phases.g(report);
    else
      report.line(Status::skip, phase_g, "no display (headless)");
  } else {
    for (const char* phase : {phase_e, phase_g}) report.line(Status::skip, phase, "skipped (needs a display / --gui)");
  }

  const std::string text = report.text();
  write_report_files(text, report_folder());
  if (options.keep_running) {
    say("\n  (pipe-cleaner --keep-running: window stays open; press Enter to exit)\n");
    std::getchar();
  }
  return {report.fail == 0, text};
}

}  // namespace pipe_cleaner
