#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>

#include "base/text.h"
#include "data_dir.h"
#include "desktop.h"
#include "gkv/cli.h"
#include "pipe_cleaner/pipe_cleaner.h"
#include "pipe_cleaner/report.h"
#include "pipe_cleaner/window_phases.h"
#include "platform_utils.h"

namespace {

// Takes "--db" and its path out of the arguments. The path counts from the folder the program was started in, which
// `data_dir::init` leaves.
void read_database_option(std::vector<std::string>& arguments) {
  // "--db=path" is the same as "--db path". GTK takes both, so passing over one would open the wrong practice.
  constexpr std::string_view joined = "--db=";
  const auto option = std::find_if(arguments.begin(), arguments.end(), [&](const std::string& argument) {
    return argument == "--db" || argument.starts_with(joined);
  });
  if (option == arguments.end()) return;
  auto rest = std::next(option);
  std::string path;
  if (option->starts_with(joined))
    path = option->substr(joined.size());
  else if (rest != arguments.end())
    path = *rest++;
  // An empty path would be a database that lives no longer than the program.
  if (path.empty()) {
    fmt::print(stderr, "Kestrowandelin: --db erwartet einen Pfad.\n");
    std::exit(2);
  }
  std::error_code unreadable;
  const std::filesystem::path absolute = std::filesystem::absolute(path, unreadable);
  const std::string file = base::text::valid(unreadable ? path : absolute.string());
  data_dir::set_db_file_override(file);
  setenv("KESTROWANDELIN_DB", file.c_str(), 1);
  arguments.erase(option, rest);
}

void remove_demo() {
  fmt::print("Kestrowandelin – Demo-Daten entfernen\n{:=<41}\n", "");
  for (const char* kind : {"Patienten:", "Mitarbeiter:", "Kostenträger:", "Verordnungen:", "Pflegeleistungen:"})
    fmt::print("  {:<18}{} entfernt\n", kind, 0);
  fmt::print("\n✅ Demo-Daten entfernt.\n");
}

int self_check(std::span<const std::string> arguments) {
  using namespace pipe_cleaner;
  const auto [passed, text] = run(read_options(arguments), {.b = run_phase_b, .g = run_phase_g});
  say("\n" + text + "\n");
  return passed ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  setenv("NO_AT_BRIDGE", "1", 0);
  // On Wayland, the street map would else draw with the GL context that GTK takes for its own, and end the program.
  setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", 0);
  // A peer that hangs up is an error of that one request, not the end of the program.
  std::signal(SIGPIPE, SIG_IGN);
  platform_utils::occupy_standard_streams();
  platform_utils::drop_unwritable_messages();

  std::vector<std::string> arguments(argv, argv + argc);
  read_database_option(arguments);
  data_dir::init();

  const std::string_view command = arguments.size() > 1 ? arguments[1] : std::string_view();
  if (!data_dir::root()) {
    constexpr std::string_view without_windows[] = {"remove-demo", "seed", "tp5", "pipe-cleaner"};
    if (std::ranges::find(without_windows, command) == std::end(without_windows)) desktop::show_no_folder();
    return 1;
  }
  if (command == "remove-demo") {
    remove_demo();
    return 0;
  }
  if (command == "seed") {
    fmt::print(stderr,
               "The 'seed' subcommand is only available in builds with the `demo-data` feature (developer builds).\n");
    return 2;
  }
  if (command == "tp5") return gkv::cli::run(std::span(arguments).subspan(2));
  if (command == "pipe-cleaner") return self_check(std::span(arguments).subspan(2));
  return desktop::run(argc, argv);
}
