#include "desktop.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>

#include <fmt/format.h>
#include <glib-unix.h>
#include <gtkmm.h>
#include <sqlite3.h>

#include "app_state.h"
#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "data_dir.h"
#include "db/all_stores.h"
#include "db/backup_db.h"
#include "db/database.h"
#include "db/patient_db.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "ui/kit/background.h"
#include "ui/kit/exceptions.h"
#include "ui/kit/windows.h"
#include "ui/look/theme.h"
#include "ui/shell/app_window.h"

namespace fs = std::filesystem;
using app_state::AppState;

namespace desktop {
namespace {

constexpr char application_id[] = "org.kestrowandelin.Kestrowandelin";
// The accounts of the demonstration data lived at this domain, which belongs to nobody.
constexpr char demo_domain[] = "demo.kestrowandelin.example";

// Tells others which process works in the data folder. It refuses nobody: a second program starts as well.
class SingleInstanceGuard {
 public:
  explicit SingleInstanceGuard(fs::path marker) : marker_(std::move(marker)) {
    const std::string text = base::files::read(marker_).value_or("");
    const std::string_view recorded = base::text::trim(text);
    const auto pid =
        recorded.starts_with("pid=") ? base::numbers::parse<std::uint32_t>(recorded.substr(4)) : std::nullopt;
    // A marker that cannot be overwritten may still be replaced, unless its process lives.
    std::error_code ignored;
    if (!pid || *pid == 0 || (kill(static_cast<pid_t>(*pid), 0) != 0 && errno == ESRCH)) fs::remove(marker_, ignored);
    std::ofstream(marker_, std::ios::trunc) << "pid=" << fmt::to_string(getpid());
  }
  ~SingleInstanceGuard() {
    std::error_code ignored;
    fs::remove(marker_, ignored);
  }
  SingleInstanceGuard(const SingleInstanceGuard&) = delete;
  SingleInstanceGuard& operator=(const SingleInstanceGuard&) = delete;

 private:
  fs::path marker_;
};

void show_fatal_db_error(const std::string& text) {
  if (!Gdk::Display::get_default()) return;
  Gtk::Dialog dialog("Kestrowandelin – Fehler", true);
  Gtk::Label message(text);
  message.set_wrap();
  message.set_max_width_chars(60);
  message.set_margin(16);
  dialog.get_content_area()->append(message);
  dialog.add_button("OK", Gtk::ResponseType::OK)->set_margin(12);
  dialog.signal_response().connect([&dialog](int) { dialog.hide(); });
  dialog.set_hide_on_close();
  dialog.present();
  while (dialog.get_visible()) Glib::MainContext::get_default()->iteration(true);
}

void show_not_opened(const std::string& reason) {
  show_fatal_db_error(fmt::format(
      "Die Datenbank konnte nicht geöffnet werden:\n\n{}\n\nPrüfen Sie, dass der Datenordner existiert und schreibbar "
      "ist.\n(Datenordner: {})",
      reason, data_dir::folder().string()));
}

bool is_damaged(const base::Error& error) {
  const int code = error.code & 0xff;
  return code == SQLITE_NOTADB || code == SQLITE_CORRUPT;
}

base::Result<AppState> open_state(const fs::path& file) {
  auto state = db::open_all_stores(file).and_then([&] { return AppState::open(file); });
  if (!state) return state;
  db::backup_db::BackupDb::finish_killed_restore();
  // Where the accounts are damaged, nobody could log in and bring a backup back.
  const auto accounts = db::with_store(&db::user_db::UserDb::get_all_users);
  if (!accounts && is_damaged(accounts.error())) return tl::unexpected(accounts.error());
  return state;
}

std::uintmax_t size_of(const fs::path& file) {
  std::error_code missing;
  const std::uintmax_t size = fs::file_size(file, missing);
  return missing ? 0 : size;
}

// SQLite would begin a new database, and throw away what its log still holds of the old one. An empty file beside a
// "-journal" is different: every first start passes through that.
bool lost_beside_its_log(const fs::path& file) { return size_of(file) == 0 && size_of(file.string() + "-wal") > 0; }

constexpr const char* beside_database[] = {"", "-journal", "-wal", "-shm"};  // what SQLite keeps there
constexpr std::string_view set_aside = "kestrowandelin.db.corrupt-";

std::string free_name_beside(const fs::path& file) {
  std::error_code error;
  // What another start has set aside in the same second stays.
  std::time_t second = std::time(nullptr);
  std::string name;
  do name = file.parent_path() / fmt::format("{}{}", set_aside, second++);
  while (fs::exists(name, error) || fs::exists(name + "-wal", error));
  return name;
}

// Moves a whole database in place of whatever is there. The new place of its first file, or nothing.
std::optional<fs::path> move_database(const std::string& from, const std::string& to) {
  std::optional<fs::path> first;
  std::error_code error;
  for (const char* beside : beside_database) fs::remove(to + beside, error);
  for (const char* beside : beside_database) {
    fs::rename(from + beside, to + beside, error);
    if (!error && !first) first = to + beside;
    if (error && error != std::errc::no_such_file_or_directory) return std::nullopt;
  }
  return first;
}

// Of the database's files and their folder, one that is there but may not be written. SQLite would open the others all
// the same, and refuse whatever is entered later.
std::optional<fs::path> unwritable_file(const fs::path& file) {
  for (const fs::path& each :
       {file, fs::path(file.string() + "-wal"), fs::path(file.string() + "-shm"), file.parent_path()})
    if (access(each.c_str(), F_OK) == 0 && access(each.c_str(), W_OK) != 0) return each;
  return std::nullopt;
}

// What to do, where neither the folder nor its rights are to blame: people read the message out on the phone.
std::string way_out(const base::Error& error, const fs::path& file) {
  std::error_code unknown;
  const fs::space_info disk = fs::space(file, unknown);
  constexpr std::uintmax_t megabyte = 1'000'000;
  const bool no_room = error.code != 0 && !unknown && disk.capacity > 0 && disk.available < megabyte;
  // What a newer version adds to a large database may need more than the room that is left.
  if (no_room || (error.code & 0xff) == SQLITE_FULL)
    return "\n\nDie Festplatte ist voll. Löschen Sie, was Sie nicht mehr brauchen, aber nichts im Datenordner. Starten "
           "Sie dann das Programm wieder.";
  switch (error.code & 0xff) {
    case SQLITE_BUSY:
      return "\n\nWarten Sie eine Minute, und starten Sie das Programm wieder. Hilft das nicht, starten Sie den "
             "Computer neu.";
    case SQLITE_CANTOPEN:
      return fmt::format("\n\nIst die Festplatte angeschlossen, auf der diese Datei liegt?\n{}", file.string());
    case SQLITE_IOERR:
      return "\n\nStarten Sie den Computer neu. Kommt die Meldung wieder, ist die Festplatte wohl defekt: Kopieren Sie "
             "dann zuerst den Datenordner auf eine andere.";
    default:
      return "";
  }
}

// The state on the database; a damaged file is set aside once, as `kept`. Ends the process where there is no way to go
// on.
AppState open_or_recover(const fs::path& file, std::optional<fs::path>& kept) {
  const auto unwritable = unwritable_file(file);
  auto state = unwritable ? base::fail(unwritable->string() + " ist schreibgeschützt oder gehört jemand anderem.")
               : lost_beside_its_log(file) ? base::fail("database is missing beside its log", SQLITE_CORRUPT)
                                           : open_state(file);
  if (state) return *state;
  std::string reason = state.error().text;
  // A file that is merely locked, or that nobody may write, is somebody's data and stays where it is.
  if (is_damaged(state.error())) {
    const std::string aside = free_name_beside(file);
    kept = move_database(file, aside);
    if (kept) {
      fmt::print(
          stderr,
          "[Kestrowandelin] Database could not be opened ({}); moved to {} and starting with a fresh database.\n",
          reason, kept->string());
      state = open_state(file);
      if (state) return *state;
      fmt::print(stderr, "[Kestrowandelin] Retry after quarantine also failed: {}\n", state.error().text);
      reason += "\n" + state.error().text;
      // Else the next start would begin with an empty practice, and say nothing of it. But another program may work
      // with a new one already.
      if ((state.error().code & 0xff) != SQLITE_BUSY) move_database(aside, file);
    } else {
      fmt::print(stderr, "[Kestrowandelin] Could not quarantine corrupt database at {}\n", file.string());
    }
  }
  fmt::print(stderr, "[Kestrowandelin] {}\n", reason);
  show_not_opened(reason + way_out(state.error(), file));
  std::exit(1);
}

// What an earlier start has set aside, while nobody has been entered or brought back since. Whoever saw that message
// may have closed it in a hurry, and the next one would find nothing but an empty practice.
std::optional<fs::path> still_set_aside(const fs::path& database) {
  std::error_code unreadable;
  std::string newest;
  for (fs::directory_iterator at(database.parent_path(), unreadable), end; at != end; at.increment(unreadable)) {
    const std::string name = at->path().filename().string();
    // Without the "-wal" of the files beside it.
    if (name.starts_with(set_aside)) newest = std::max(newest, name.substr(0, name.find('-', set_aside.size())));
  }
  if (newest.empty()) return std::nullopt;
  const auto patients = db::with_store(&db::patient_db::PatientDb::names, "");
  if (!patients || !patients->empty()) return std::nullopt;
  return database.parent_path() / newest;
}

// An empty practice must not look as if the data were simply gone.
void tell_of_damage(Gtk::Window* first_window, const fs::path& kept) {
  ui::windows::show_message(
      first_window, "Die Datenbank war beschädigt.",
      fmt::format("Das Programm beginnt deshalb mit einer leeren Datenbank. Die beschädigte Datei "
                  "wurde aufbewahrt:\n\n{}\n\nSpielen Sie unter „Datensicherung“ die letzte "
                  "Sicherung ein.",
                  kept.string()));
}

// Earlier versions came with demonstration records; what is left of them goes.
void strip_leftover_demo_rows() {
  const auto connection = db::open_connection(data_dir::db_path());
  if (!connection) {
    fmt::print(stderr, "[Kestrowandelin] Demo-data cleanup skipped: DB öffnen: {}\n", connection.error().text);
    return;
  }
  const auto removed = [&](const char* table, const std::string& condition) {
    return db::attempt([&] {
             if (!db::has_table(**connection, table)) return 0;
             return db::execute(**connection, fmt::format("DELETE FROM {} WHERE {}", table, condition));
           })
        .value_or(0);
  };
  const int staff = removed("staff", fmt::format("email LIKE '%@{}'", demo_domain));
  const int payers = removed("payers",
                             "ik_number IN ('108400222', '108400333', '108400444', '108400555', '108400666', "
                             "'111222333', '111333444', '111555666', '200100100', '200200200')");
  if (staff + payers > 0)
    fmt::print(stderr,
               "[Kestrowandelin] Removed leftover demo data: patients=0 staff={} payers={} prescriptions=0 "
               "care_services=0\n",
               staff, payers);
}

// Many people copy the database file alone, and a log that is left beside it would play into the one that replaces it.
void fold_log_in() {
  if (const auto last = db::open_connection(data_dir::db_path())) (*last)->tryExec("PRAGMA wal_checkpoint(TRUNCATE)");
}

gboolean quit(gpointer application) {
  g_application_quit(G_APPLICATION(application));
  return G_SOURCE_CONTINUE;
}

// Whoever shuts the computer down, closes the terminal or presses Control+C there ends the program as its last window
// would. What was ignored from the start, as under "nohup", stays so.
void end_by_signals(gpointer application) {
  g_unix_signal_add(SIGTERM, quit, application);
  // A closing terminal and its shell often send one each.
  if (signal(SIGHUP, SIG_IGN) != SIG_IGN) g_unix_signal_add(SIGHUP, quit, application);
  const auto once = [](int) {
    signal(SIGINT, SIG_DFL);  // the second ends even a program that hangs
    kill(getpid(), SIGTERM);
  };
  if (signal(SIGINT, once) == SIG_IGN) signal(SIGINT, SIG_IGN);
}

// GTK reads the process's own arguments: it must accept "--db" and pass over words that mean nothing to it.
void accept_arguments(const Glib::RefPtr<Gtk::Application>& app) {
  GApplication* application = G_APPLICATION(app->gobj());
  g_application_add_main_option(application, "db", '\0', G_OPTION_FLAG_HIDDEN, G_OPTION_ARG_FILENAME,
                                "Pfad zur Datenbankdatei", "PFAD");
  g_application_add_main_option(application, G_OPTION_REMAINING, '\0', G_OPTION_FLAG_HIDDEN,
                                G_OPTION_ARG_FILENAME_ARRAY, "", nullptr);
}

}  // namespace

void show_no_folder() {
  if (!gtk_init_check()) return;
  const auto app = Gtk::Application::create(application_id);  // there are no windows without one
  show_not_opened("Der Datenordner lässt sich nicht anlegen.");
}

int run(int argc, char** argv) {
  const SingleInstanceGuard guard(data_dir::root().value_or("kestrowandelin") / "Kestrowandelin.exe.running");
  // Asked first: an application without a screen would end the process before the database was looked at.
  const bool screen = gtk_init_check();
  if (!screen) fmt::print(stderr, "[Kestrowandelin] GTK initialisation failed: {}\n", "kein Bildschirm");
  // Every start is its own program: nobody is handed over to one that runs already.
  const auto app = Gtk::Application::create(application_id, Gio::Application::Flags::NON_UNIQUE);
  accept_arguments(app);

  std::optional<fs::path> damaged;
  const AppState state = open_or_recover(data_dir::db_path(), damaged);
  db::never_begin_live_anew();
  if (!damaged) damaged = still_set_aside(data_dir::db_path());
  strip_leftover_demo_rows();
  if (!screen) return 1;
  state.set_app(app);
  app->signal_activate().connect([state, damaged] {
    // Some desktops activate a program again when somebody clicks on its notices.
    if (Gtk::Window* open = state.get_app()->get_active_window()) return open->present();
    ui::theme::install_base_stylesheet();
    state.init_theme();
    ui::app_window::start_app(state.get_app(), state);
    if (damaged) tell_of_damage(state.get_app()->get_active_window(), *damaged);
  });
  end_by_signals(app->gobj());
  ui::exceptions::show_escaped();
  app->run(argc, argv);
  ui::background::end();
  state.close();
  fold_log_in();
  return 0;
}

}  // namespace desktop
