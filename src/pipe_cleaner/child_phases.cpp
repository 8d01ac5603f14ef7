#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include <fmt/format.h>
#include <glib.h>

#include "base/files.h"
#include "pipe_cleaner/phases.h"

namespace fs = std::filesystem;
using base::take;

namespace pipe_cleaner {
namespace {

// The program, logged in as the administrator on a sandbox's database. It ends with this object, or with this process.
class Child {
 public:
  // It throws like `take`.
  Child(const fs::path& program, const Sandbox& sandbox) : errors_(sandbox.folder() / "stderr.txt") {
    // Without these two its data folder is that of its database, and so its running marker is too.
    g_auto(GStrv) environment = g_get_environ();
    for (const char* variable : {"KESTROWANDELIN_DATA_ROOT", "KESTTROWANDELIN_DATA_ROOT"})
      environment = g_environ_unsetenv(environment, variable);
    environment = g_environ_setenv(environment, "KX_AUTO_LOGIN", "admin", true);

    const fs::path database = sandbox.file();
    const char* const command[] = {program.c_str(), "--db", database.c_str(), nullptr};
    const auto flags = static_cast<GSpawnFlags>(G_SPAWN_DO_NOT_REAP_CHILD | G_SPAWN_STDOUT_TO_DEV_NULL);
    const int errors = creat(errors_.c_str(), 0600);
    pid_t parent = getpid();
    g_autoptr(GError) error = nullptr;
    g_spawn_async_with_pipes_and_fds(nullptr, command, environment, flags, end_with, &parent, -1, -1, errors, nullptr,
                                     nullptr, 0, &pid_, nullptr, nullptr, nullptr, &error);
    close(errors);
    if (error) throw base::Failure({error->message});
  }
  ~Child() {
    if (!running()) return;
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
  }
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;

  bool running() {
    if (ended_) return false;
    int status = 0;
    const pid_t reaped = waitpid(pid_, &status, WNOHANG);
    if (reaped > 0) exit_code_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    ended_ = reaped != 0;
    return !ended_;
  }

  // A signal counts as in a shell. There is none where whoever started us has the system reap our children.
  std::optional<int> exit_code() const { return exit_code_; }

  // One that shows nothing but the message about its database is alive too.
  bool has_main_window() const {
    return base::files::read(errors_).value_or("").find("main window ready") != std::string::npos;
  }

 private:
  // Runs in the child, before it becomes the program.
  static void end_with(void* parent) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != *static_cast<pid_t*>(parent)) _exit(1);
  }

  fs::path errors_;
  GPid pid_ = 0;
  bool ended_ = false;
  std::optional<int> exit_code_;
};

// Rounds are a quarter of a second.
struct Watch {
  const char* name;
  int rounds_to_live;
  int rounds_for_window;
  const char* survived;
  fmt::format_string<std::string> exited;
  const char* vanished;
};

void watch(Report& report, Child child, const Watch& how) {
  for (int round = 1; round <= how.rounds_for_window; ++round) {
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
    if (!child.running()) {
      const auto code = child.exit_code();
      return report.line(
          Status::fail, how.name,
          code ? fmt::format(how.exited, fmt::format("ExitStatus(ExitStatus({}))", *code)) : how.vanished);
    }
    if (round >= how.rounds_to_live && child.has_main_window())
      return report.line(Status::pass, how.name, how.survived);
  }
  report.line(Status::fail, how.name, "app is running, but built no main window");
}

}  // namespace

fs::path own_executable() {
  std::error_code unreadable;
  return fs::read_symlink("/proc/self/exe", unreadable);
}

void run_phase_a(Report& report, const fs::path& program) {
  if (program.empty()) return report.line(Status::fail, phase_a, "could not resolve current exe");
  const auto started = db::attempt([&] {
    const Sandbox sandbox = take(Sandbox::create("kx-pipe-a-"));
    watch(report, Child(program, sandbox),
          {.name = phase_a,
           .rounds_to_live = 9,
           .rounds_for_window = 40,
           .survived = "app started and stayed alive (full UI built)",
           .exited = "app exited early with {} (startup crash)",
           .vanished = "app was not still running after warm-up"});
  });
  if (!started) report.line(Status::fail, phase_a, "spawn failed: " + started.error().text);
}

void run_phase_e(Report& report, const fs::path& program) {
  if (program.empty()) return report.line(Status::skip, phase_e, "no exe");
  const auto started = db::attempt([&] {
    const Sandbox sandbox = take(Sandbox::create("kx-pipe-e-"));
    take(init_schema(sandbox.file()), "init schema: ");
    {
      const db::Connection connection = sandbox.db();
      patient_insert(*connection, "GUI", "Target1", 7001);
      patient_insert(*connection, "GUI", "Target2", 7002);
      staff_insert(*connection, "GUI", "Target", std::string("gui") + mail_domain);
      payer_insert(*connection, "9100001", "GUI Kasse");
    }
    watch(report, Child(program, sandbox),
          {.name = phase_e,
           .rounds_to_live = 13,
           .rounds_for_window = 60,
           .survived = "app survived the GUI drive (auto-login + page churn)",
           .exited = "app crashed during GUI drive ({})",
           .vanished = "app did not stay alive during the GUI drive"});
  });
  if (!started) report.line(Status::fail, phase_e, "spawn: " + started.error().text);
}

}  // namespace pipe_cleaner
