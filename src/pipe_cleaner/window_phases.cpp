#include "pipe_cleaner/window_phases.h"

#include <algorithm>
#include <mutex>

#include <fmt/format.h>
#include <gtkmm.h>

#include "app_state.h"
#include "base/text.h"
#include "data_dir_detour.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "pipe_cleaner/phases.h"
#include "ui/kit/background.h"
#include "ui/kit/windows.h"
#include "ui/shell/app_window.h"
#include "ui/shell/pages.h"

using namespace std::chrono_literals;
using app_state::AppState;
using base::take;
using models::user::User;

namespace pipe_cleaner {
namespace {

bool start_toolkit(Report& report, const char* phase) {
  // Asked a second time, GTK says yes even though it found no screen.
  if (gtk_init_check() && gdk_display_get_default()) return true;
  report.line(Status::fail, phase, "GTK init failed: kein Bildschirm");
  return false;
}

// Lets the main loop work until something is true; false when it never became so.
bool run_until(const std::function<bool()>& condition, std::chrono::seconds at_most) {
  const auto end = std::chrono::steady_clock::now() + at_most;
  sigc::connection waking = Glib::signal_timeout().connect([] { return true; }, 20);
  while (!condition() && std::chrono::steady_clock::now() < end) Glib::MainContext::get_default()->iteration(true);
  waking.disconnect();
  return condition();
}

// When the second picture begins, the first is whole. A desktop draws none for a covered window, which is no fault.
void let_draw(Gtk::Widget& widget) {
  const auto begun = std::make_shared<int>(0);
  widget.add_tick_callback([begun](const auto&) { return ++*begun < 2; });
  run_until([&] { return *begun >= 2; }, 2s);
}

Gtk::MessageDialog* open_question() {
  for (Gtk::Window* window : Gtk::Window::list_toplevels())
    if (auto* question = dynamic_cast<Gtk::MessageDialog*>(window); question && question->get_modal()) return question;
  return nullptr;
}

// The toolkit goes on after a failed assertion; it only says so in its log. An exception in a handler, for which it
// would end the process and so the report, is made one of these.
class Criticals {
 public:
  static void listen() {
    static std::once_flag once;
    std::call_once(once, [] {
      g_log_set_writer_func(note, nullptr, nullptr);
      Glib::add_exception_handler([] { g_critical("exception: %s", db::attempt([] { throw; }).error().text.c_str()); });
    });
  }

  // The first one since the last call, on one line.
  static std::optional<std::string> take_first() {
    const std::lock_guard lock(guard_);
    return std::exchange(first_, {});
  }

 private:
  static GLogWriterOutput note(GLogLevelFlags level, const GLogField* fields, gsize count, gpointer) {
    if (level & G_LOG_LEVEL_CRITICAL) {
      const std::lock_guard lock(guard_);
      for (const GLogField& field : std::span(fields, count))
        if (!first_ && field.key == std::string_view("MESSAGE"))
          first_ = base::text::join(base::text::listed(static_cast<const char*>(field.value), '\n'), " ");
    }
    return g_log_writer_default(level, fields, count, nullptr);
  }

  static inline std::mutex guard_;
  static inline std::optional<std::string> first_;
};

// The place of a page in the stack that knows its key.
Gtk::Widget* place_of(const std::string& key, Gtk::Widget& within) {
  if (auto* stack = dynamic_cast<Gtk::Stack*>(&within))
    if (Gtk::Widget* place = stack->get_child_by_name(key)) return place;
  for (Gtk::Widget* child = within.get_first_child(); child; child = child->get_next_sibling())
    if (Gtk::Widget* place = place_of(key, *child)) return place;
  return nullptr;
}

// What is wrong with the page, once it has read and shown all that it wants to.
std::optional<std::string> problem_of(const std::string& key, const AppState& state) {
  state.navigate(key);
  const bool finished = run_until(ui::background::idle, 30s);
  if (state.get_window()) let_draw(*state.get_window());
  Gtk::Window* window = state.get_window();
  if (!window || !window->get_realized()) return "window lost after navigate";
  if (auto critical = Criticals::take_first()) return critical;
  const Gtk::Widget* place = place_of(key, *window);
  if (!place || !place->get_mapped() || !place->get_first_child()) return "not in front after navigate";
  if (!finished) return "still loading";
  return std::nullopt;
}

void walk(Report& report, const AppState& state) {
  std::size_t opened = 0;
  std::vector<std::string> problems;
  const auto& pages = ui::pages::all();
  for (const auto& page : pages) {
    if (const auto problem = problem_of(page.key, state))
      problems.push_back(page.key + ": " + *problem);
    else
      ++opened;
    if (!state.get_window()) break;
  }
  report.check(phase_g, opened == pages.size(),
               fmt::format("all {} admin pages opened without panic/assert (full feature sweep)", opened),
               fmt::format("{}/{} pages ok; problems: {}", opened, pages.size(), base::text::join(problems, "; ")));
}

Sandbox seeded_sandbox() {
  Sandbox sandbox = take(Sandbox::create("kx-pipe-g-"));
  take(init_schema(sandbox.file()));
  const db::Connection connection = sandbox.db();
  patient_insert(*connection, "Walk", "Alpha", 8001);
  patient_insert(*connection, "Walk", "Beta", 8002);
  staff_insert(*connection, "Walk", "Nurse", std::string("walk") + mail_domain);
  payer_insert(*connection, "9100002", "Walk Kasse");
  return sandbox;
}

void walk_as(const User& user, Report& report, const AppState& state) {
  // Only a registered application takes windows.
  const auto app = Gtk::Application::create("org.kestrowandelin.pipe-cleaner-g", Gio::Application::Flags::NON_UNIQUE);
  app->register_application();
  state.set_app(app);
  // Else each page would have to slide in before the next.
  Gtk::Settings::get_default()->property_gtk_enable_animations() = false;
  ui::theme::install_base_stylesheet();
  state.init_theme();
  state.set_current_user(user);
  Criticals::listen();
  ui::app_window::build_ui(app, state);
  if (state.get_window())
    walk(report, state);
  else
    report.line(Status::fail, phase_g, "main window was not created by build_ui");

  // Its timers go with the window, and no worker is left when the data folder is the installation's again.
  if (state.get_window()) state.get_window()->close();
  run_until([&] { return !state.get_window(); }, 8s);
  ui::background::end();
  state.set_app({});  // they hold each other
}

}  // namespace

void run_phase_b(Report& report) {
  if (!start_toolkit(report, phase_b)) return;
  const auto app = Gtk::Application::create("org.kestrowandelin.pipe-cleaner-b");
  Gtk::Window parent;
  // A question that stays open outlives this phase.
  const auto confirmed = std::make_shared<int>(0);
  ui::windows::ask_to_delete(&parent, "Möchten Sie den Eintrag wirklich löschen?", [confirmed] { ++*confirmed; });
  if (Gtk::MessageDialog* question = open_question()) let_draw(*question);
  const int unasked = *confirmed;
  constexpr int yes = 1;  // the second of its answers
  if (Gtk::MessageDialog* question = open_question()) question->response(yes);
  const bool gone = run_until([] { return !open_question(); }, 8s);
  const char* problem = unasked > 0       ? "handler fired before the dialog was answered"
                        : *confirmed == 0 ? "response handler never fired (dialog non-functional)"
                        : !gone           ? "confirm dialog stays open"
                                          : nullptr;
  if (problem) return report.line(Status::fail, phase_b, problem);
  report.line(Status::pass, phase_b,
              fmt::format("confirm dialog shown; handler fired {}x (first: Ok, affirmative Ok confirmed), no abort",
                          *confirmed));
}

void run_phase_g(Report& report) {
  if (!start_toolkit(report, phase_g)) return;
  const auto sandbox = db::attempt(seeded_sandbox);
  if (!sandbox) return report.line(Status::fail, phase_g, "schema init: " + sandbox.error().text);
  // Pages open their stores and files wherever the data folder is.
  const data_dir::Detour detour(sandbox->file());
  const auto state = AppState::open();
  if (!state) return report.line(Status::fail, phase_g, "AppState::new: " + state.error().text);
  const auto users = db::with_store(&db::user_db::UserDb::get_all_users).value_or(std::vector<User>());
  const auto admin =
      std::ranges::find_if(users, [](const User& user) { return user.username == "admin" && user.is_active; });
  if (admin == users.end()) return report.line(Status::skip, phase_g, "no active admin user to log in as");
  walk_as(*admin, report, *state);
}

}  // namespace pipe_cleaner
