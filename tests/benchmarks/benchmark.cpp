#include "benchmarks/benchmark.h"

#include <malloc.h>

#include <algorithm>
#include <ctime>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/files.h"
#include "db/all_stores.h"
#include "ui/kit/background.h"
#include "ui/shell/app_window.h"
#include "ui/shell/pages.h"

// Last, since its macros take everyday words.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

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

double milliseconds_since(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Of all that held the main thread.
std::pair<double, std::string> longest_of_all;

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

long megabytes(const std::string& kind, Glib::Pid process) {
  const std::string status = base::take(base::files::read(fmt::format("/proc/{}/status", process)));
  return std::stol(status.substr(status.find(kind) + kind.size())) / 1024;
}

// Its own is what no other process can share; the rest is the code of the program and its libraries, and the fonts.
void print_memory(const std::string& what, Glib::Pid process) {
  fmt::print("{:56}{:8} MB  ({} MB with what it shares)\n", what, megabytes("RssAnon:", process),
             megabytes("VmRSS:", process));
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

// The colour of the screen where the sidebar will be.
unsigned long pixel_of(Display* display) {
  XImage* image = XGetImage(display, DefaultRootWindow(display), 100, 400, 1, 1, AllPlanes, ZPixmap);
  const unsigned long pixel = XGetPixel(image, 0, 0);
  XDestroyImage(image);
  return pixel;
}

// The program itself, as a person starts it and sees it.
void measure_start() {
  const std::unique_ptr<Display, decltype(&XCloseDisplay)> display(XOpenDisplay(nullptr), XCloseDisplay);
  if (!display) throw base::Failure({"the start is measured on an X screen"});
  const unsigned long bare = pixel_of(display.get());
  setenv("KX_AUTO_LOGIN", "admin", 1);
  Glib::Pid child = 0;
  int messages = -1;
  const auto start = Clock::now();
  const auto so_far = [&] {
    const std::string scheduled = base::take(base::files::read(fmt::format("/proc/{}/schedstat", child)));
    return Took{milliseconds_since(start), static_cast<double>(std::stol(scheduled)) / 1e6};
  };
  Glib::spawn_async_with_pipes("", std::vector{support::program()}, Glib::SpawnFlags::DEFAULT, {}, &child, nullptr,
                               nullptr, &messages);
  std::string said;
  for (char letter = 0; !said.ends_with("main window ready"); said += letter)
    if (read(messages, &letter, 1) != 1) throw base::Failure({"the program ended: " + said});
  print("from the start until the window is built", so_far());
  while (pixel_of(display.get()) == bare && milliseconds_since(start) < 60'000) g_usleep(1000);
  print("from the start until its first picture", so_far());
  std::this_thread::sleep_for(std::chrono::seconds(2));
  print_memory("memory after the start", child);
  kill(child, SIGTERM);
  close(messages);
}

// Each tab of the page in front, and the tabs within it.
void measure_tabs(const std::string& where, const Gtk::Widget* within = nullptr) {
  for (Gtk::Notebook* tabs : support::Screen::all<Gtk::Notebook>()) {
    if (tabs->get_parent()->get_ancestor(GTK_TYPE_NOTEBOOK) != within) continue;
    for (int place = 0; place < tabs->get_n_pages(); ++place) {
      const std::string name = where + ", " + tabs->get_tab_label_text(*tabs->get_nth_page(place)).raw();
      if (place != tabs->get_current_page()) held("tab " + name, [&] { tabs->set_current_page(place); });
      measure_tabs(name, tabs);
    }
    tabs->set_current_page(0);
  }
}

void measure_pages(const app_state::AppState& state, const std::vector<std::string>& pages) {
  state.set_current_patient_id(number_of_patients / 2);
  if (pages.empty()) return;
  for (const std::string& page : pages) held("opening " + page, [&] { state.navigate(page); });
  print_memory(fmt::format("memory with {} pages opened", pages.size()), getpid());
  for (const std::string& page : pages) {
    held("returning to " + page, [&] { state.navigate(page); });
    measure_tabs(page);
  }
  print_memory("memory with their tabs opened, too", getpid());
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
  std::optional<Clock::time_point> picture;
  const auto painted = +[](GSignalInvocationHint*, guint, const GValue*, gpointer first) -> gboolean {
    if (auto& when = *static_cast<decltype(picture)*>(first); !when) when = Clock::now();
    return true;
  };
  const guint after_paint = g_signal_lookup("after-paint", GDK_TYPE_FRAME_CLOCK);
  const gulong hook = g_signal_add_emission_hook(after_paint, 0, painted, &picture, nullptr);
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
  g_signal_remove_emission_hook(after_paint, hook);
  std::string more = fmt::format(", {} MB", megabytes("RssAnon:", getpid()));
  if (picture) more += fmt::format(", a picture after {} ms", (*picture - start) / std::chrono::milliseconds(1));
  if (const double whole = std::chrono::duration<double>(last_work - start).count(); whole > 0.3)
    more += fmt::format(", done after {:.1f} s", whole);
  print(what, longest, longest.wall > 100 ? more + "  TOO LONG" : more);
  longest_of_all = std::max(longest_of_all, {longest.wall, what});
}

void press(const std::string& where, const std::string& text) {
  for (Gtk::Label* label : support::Screen::all<Gtk::Label>())
    if (Gtk::Widget* button = label->get_ancestor(GTK_TYPE_BUTTON);
        button && button->is_sensitive() && label->get_text().raw() == text)
      return held(where + ": " + text, [&] { g_signal_emit_by_name(button->gobj(), "clicked"); });
  ADD_FAILURE() << where << " has no button \"" << text << '"';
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
  malloc_trim(0);  // what filling took is not the program's
  if (wanted("start")) measure_start();

  screen.state = base::take(app_state::AppState::open());
  screen.state.set_app(screen.app);
  screen.state.init_theme();
  screen.log_in("admin");
  ui::app_window::build_ui(screen.app, screen.state);
  screen.state.get_window()->set_default_size(1280, 800);
  screen.until([&] { return screen.state.get_window()->get_width() > 0; });
  screen.settle();
  std::vector<std::string> pages;
  for (const ui::pages::Page& page : ui::pages::all())
    if (wanted(page.key)) pages.push_back(page.key);
  measure_pages(screen.state, pages);
  for (const Area& area : areas())
    if (area.measure && wanted(area.name)) area.measure(screen);
  fmt::print("{:56}{:8.0f} ms  ({})\n", "the main thread was held at most", longest_of_all.first,
             longest_of_all.second);
  // What was not found on the screen was not measured.
  return testing::Test::HasFailure() ? 1 : 0;
}
