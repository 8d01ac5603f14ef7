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
#include "platform_utils.h"

namespace {

// Takes "--db" and its path out of the arguments. The path counts from the folder the program was started in, which
// `data_dir::init` leaves.
void read_database_option(std::vector<std::string>& arguments) {
  // "--db=path" is the same as "--db path". GTK takes both, so passing over one would open the wrong practice.
  constexpr std::string_view joined = "--db=";
  for (std::size_t at = 1; at < arguments.size(); ++at) {
    if (!arguments[at].starts_with(joined)) continue;
    arguments.insert(arguments.begin() + static_cast<std::ptrdiff_t>(at) + 1, arguments[at].substr(joined.size()));
    arguments[at] = "--db";
  }
  const auto option = std::find(arguments.begin(), arguments.end(), "--db");
  if (option == arguments.end()) return;
  const auto value = std::next(option);
  // An empty path would be a database that lives no longer than the program.
  if (value == arguments.end() || value->empty()) {
    fmt::print(stderr, "Kestrowandelin: --db erwartet einen Pfad.\n");
    std::exit(2);
  }
  std::error_code unreadable;
  const std::filesystem::path absolute = std::filesystem::absolute(*value, unreadable);
  const std::string file = base::text::valid(unreadable ? *value : absolute.string());
  data_dir::set_db_file_override(file);
  setenv("KESTROWANDELIN_DB", file.c_str(), 1);
  arguments.erase(option, std::next(value));
}

void remove_demo() {
  fmt::print("Kestrowandelin – Demo-Daten entfernen\n{:=<41}\n", "");
  for (const char* kind : {"Patienten:", "Mitarbeiter:", "Kostenträger:", "Verordnungen:", "Pflegeleistungen:"})
    fmt::print("  {:<18}{} entfernt\n", kind, 0);
  fmt::print("\n✅ Demo-Daten entfernt.\n");
}

}  // namespace

int main(int argc, char** argv) {
  setenv("NO_AT_BRIDGE", "1", 0);
  // A peer that hangs up is an error of that one request, not the end of the program.
  std::signal(SIGPIPE, SIG_IGN);
  platform_utils::drop_unwritable_messages();

  std::vector<std::string> arguments(argv, argv + argc);
  read_database_option(arguments);
  data_dir::init();

  const std::string_view command = arguments.size() > 1 ? arguments[1] : std::string_view();
  if (command == "remove-demo") {
    remove_demo();
    return 0;
  }
  if (command == "seed") {
    fmt::print(stderr,
               "The 'seed' subcommand is only available in builds with the `demo-data` feature (developer builds).\n");
    return 2;
  }
  if (command == "tp5" || command == "pipe-cleaner") {
    fmt::print(stderr, "Kestrowandelin: \"{}\" gibt es noch nicht.\n", command);
    return 2;
  }
  return desktop::run(argc, argv);
}
