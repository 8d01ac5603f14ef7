#include "benchmarks/benchmark.h"

#include <algorithm>
#include <ctime>
#include <set>
#include <thread>

#include <fmt/format.h>

#include "base/files.h"
#include "db/all_stores.h"
#include "ui/kit/background.h"
#include "ui/shell/app_window.h"
#include "ui/shell/pages.h"

namespace benchmark {
namespace {

using Clock = std::chrono::steady_clock;

std::vector<Area>& areas() {
  static std::vector<Area> all;
  return all;
}

// Milliseconds on the wall clock, and those that the processor worked: only the second mean much on a busy machine.
struct Took {
  double wall = 0, processor = 0;
};

Took took(clockid_t processor_clock, const std::function<void()>& work) {
  const auto read = [](clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
  };
  const Took before{read(CLOCK_MONOTONIC), read(processor_clock)};
  work();
  return {read(CLOCK_MONOTONIC) - before.wall, read(processor_clock) - before.processor};
}

void print(const std::string& what, Took time, const std::string& more = "") {
  fmt::print("{:56}{:8.0f} ms  (processor {:.0f} ms){}\n", what, time.wall, time.processor, more);
  std::fflush(stdout);
}

void fill_practice() {
  base::take(db::open_all_stores());
  const auto connection = base::take(db::open_connection(data_dir::db_path()));
  connection->exec("CREATE TABLE IF NOT EXISTS benchmark_areas (name TEXT)");
  for (const Area& area : areas()) {
    if (!area.fill || db::query(*connection, "SELECT 1 FROM benchmark_areas WHERE name = ?1", area.name).executeStep())
      continue;
    db::Transaction whole(*connection);
    time("filling " + area.name, [&] { area.fill(*connection); });
    db::execute(*connection, "INSERT INTO benchmark_areas VALUES (?1)", area.name);
    whole.commit();
  }
}

// The program itself, as a person starts it.
void measure_start() {
  setenv("KX_AUTO_LOGIN", "admin", 1);
  Glib::Pid child = 0;
  int messages = -1;
  std::string said;
  const Took start = took(CLOCK_THREAD_CPUTIME_ID, [&] {
    Glib::spawn_async_with_pipes("", std::vector{support::program()}, Glib::SpawnFlags::DEFAULT, {}, &child, nullptr,
                                 nullptr, &messages);
    for (char letter = 0; !said.ends_with("main window ready") && read(messages, &letter, 1) == 1;) said += letter;
  });
  std::this_thread::sleep_for(std::chrono::seconds(2));
  const std::string status = base::take(base::files::read(fmt::format("/proc/{}/status", child)));
  const std::string scheduled = base::take(base::files::read(fmt::format("/proc/{}/schedstat", child)));
  kill(child, SIGTERM);
  close(messages);
  print("from the start until the window is built", {start.wall, static_cast<double>(std::stol(scheduled)) / 1e6},
        ", the latter with its first pictures");
  fmt::print("{:56}{:8} MB\n", "its own memory", std::stol(status.substr(status.find("RssAnon:") + 8)) / 1024);
}

}  // namespace

bool add(Area area) {
  areas().insert(std::ranges::upper_bound(areas(), area.order, {}, &Area::order), std::move(area));
  return true;
}

void time(const std::string& what, const std::function<void()>& job) {
  print(what, took(CLOCK_PROCESS_CPUTIME_ID, job));
}

void held(const std::string& what, const std::function<void()>& work) {
  const auto start = Clock::now();
  Took longest = took(CLOCK_THREAD_CPUTIME_ID, work);
  auto last_work = Clock::now();
  while (Clock::now() < last_work + std::chrono::milliseconds(400)) {
    bool worked = false;
    const Took step =
        took(CLOCK_THREAD_CPUTIME_ID, [&] { worked = Glib::MainContext::get_default()->iteration(false); });
    longest = {std::max(longest.wall, step.wall), std::max(longest.processor, step.processor)};
    if (!ui::background::idle()) last_work = Clock::now();
    if (!worked) g_usleep(1000);
  }
  const auto whole = std::chrono::duration<double>(last_work - start).count();
  print(what, longest, whole > 0.3 ? fmt::format(", done after {:.1f} s", whole) : "");
}

std::string numbers(int count) {
  return fmt::format("WITH RECURSIVE numbers(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n + 1 < {}) ",
                     count);
}

}  // namespace benchmark

// benchmark [FOLDER [NAME…]]: a folder keeps the practice for the next run; names are those of areas and pages.
int main(int count, char** words) {
  using namespace benchmark;
  setenv("GSK_RENDERER", "cairo", 0);
  support::Screen screen;
  if (count > 1) {
    base::take(base::files::make_folder(words[1]));
    setenv("KESTROWANDELIN_DATA_ROOT", std::filesystem::absolute(words[1]).c_str(), 1);
  }
  data_dir::init();
  const std::set<std::string> names(words + std::min(count, 2), words + count);
  const auto wanted = [&](const std::string& name) { return names.empty() || names.contains(name); };
  fill_practice();
  if (wanted("start")) measure_start();

  screen.state = base::take(app_state::AppState::open());
  screen.state.set_app(screen.app);
  screen.state.init_theme();
  screen.log_in("admin");
  held("main window", [&] {
    ui::app_window::build_ui(screen.app, screen.state);
    screen.state.get_window()->set_default_size(1280, 800);
  });
  screen.state.set_current_patient_id(number_of_patients / 2);
  for (const ui::pages::Page& page : ui::pages::all())
    if (wanted(page.key)) held("opening " + page.key, [&] { screen.state.navigate(page.key); });
  for (const Area& area : areas())
    if (area.measure && wanted(area.name)) area.measure(screen);
  ui::background::end();
}
