#include "ui/pages/backup_admin.h"

#include "business/admin/backup.h"
#include "db/restore_stamp.h"
#include "db/user_db.h"
#include "ui/kit/excerpt.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using app_state::AppState;
using business::backup::BackupManager;
using business::backup::BackupRecord;
using db::user_db::UserDb;
using models::user::User;

namespace ui::backup_admin {
namespace {

std::string checksum_of(const BackupRecord& backup) { return excerpt(backup.checksum, 16); }
std::string size_of(const BackupRecord& backup) { return BackupManager::format_size(backup.file_size_bytes); }

// Automatic backups belong to the program, not to the page: whoever switched them on logs out long before they are due.
class Schedule {
 public:
  // Never destroyed: by then there would be no toolkit left for its widget.
  static Schedule& of_program() {
    static auto& schedule = *new Schedule;
    return schedule;
  }

  void start(unsigned every_hours) {
    hours = every_hours;
    failed_.reset();
    // Not once in so many hours: a timer stands still while the computer sleeps.
    timer_ = Glib::signal_timeout().connect_seconds(sigc::mem_fun(*this, &Schedule::look), 5 * 60);
    look();
  }
  void stop() {
    timer_.disconnect();
    last.reset();
  }
  bool running() const { return timer_.connected(); }
  // Whoever made one by hand, too.
  void succeeded() { told_ = false; }

  unsigned hours = 24;
  std::optional<Result<BackupRecord>> last;
  sigc::signal<void()> ran;

 private:
  using Made = Result<std::optional<BackupRecord>>;

  bool look() {
    const bool has_just_failed = failed_ && std::chrono::abs(base::dates::now() - *failed_) < std::chrono::hours(1);
    if (looking_ || has_just_failed) return true;
    looking_ = true;
    background::run(
        owner_,
        [every_hours = hours] {
          db::restore_stamp::remember(std::nullopt);  // it saves what is stored, whatever the windows show
          // It can fall due, or be switched on, just before somebody closes the last window: that does not stop it.
          return BackupManager::create_due_backup(every_hours);
        },
        sigc::mem_fun(*this, &Schedule::note));
    return true;
  }

  void note(const Made& made) {
    looking_ = false;
    if (made && !*made) return;
    if (made) {
      succeeded();
      last = **made;
    } else {
      failed_ = base::dates::now();
      if (!std::exchange(told_, true)) tell(made.error().text);
      last = tl::unexpected(made.error());
    }
    ran.emit();
  }

  // Hardly anybody has this page open when it happens.
  static void tell(const std::string& reason) {
    const auto app = std::dynamic_pointer_cast<Gtk::Application>(Gio::Application::get_default());
    show_message(app ? app->get_active_window() : nullptr, "Das automatische Backup ist fehlgeschlagen.", reason);
  }

  sigc::connection timer_;
  bool looking_ = false;
  std::optional<base::dates::DateTime> failed_;
  bool told_ = false;  // of a failure, until a backup succeeds again
  Gtk::Box owner_;     // of the work: it is in no window, so no logout gives the work up
};

class BackupPage : public Page {
 public:
  explicit BackupPage(AppState state)
      : Page("Datensicherung",
             "Datensicherung & Wiederherstellung — Erstellen und Verwalten von SQLite-Datenbanksicherungen. "
             "SHA-256-Integritätsprüfung inklusive."),
        state_(std::move(state)) {
    hours_.set(schedule_.hours);
    automatic_.set_active(schedule_.running());
    schedule_.ran.connect(on(&BackupPage::show_automatic));
    schedule_.ran.connect(on(&BackupPage::refill));
    show_automatic();
    automatic_.signal_toggled().connect(on(&BackupPage::switch_automatic));
    history_.add_text("Datum / Uhrzeit",
                      [](const BackupRecord& backup) { return base::dates::shown(backup.created_at); });
    history_.add_text("Dateiname", &BackupRecord::filename);
    history_.add_text("Größe", size_of);
    history_.add_text("Status", &BackupRecord::status);
    history_.add_text("SHA-256 (Auszug)", checksum_of);
    history_.make_selectable();
    history_.signal_selected().connect(on(&BackupPage::follow_selection));
    append_to(for_selected_, {button("Wiederherstellen", on(&BackupPage::ask_to_restore_selected)),
                              button("Löschen", on(&BackupPage::ask_to_remove)).destructive()});

    add({row({wide(note_), create_.suggested()}),
         row({captioned("Automatisches Backup alle", hours_), text("Stunden"), automatic_}), automatic_status_,
         row({text("Backup-Datei importieren:"), choose_}), status_, heading("Backup-Verlauf"), row({refresh_, found_}),
         history_, below_});
    hours_.name_after("Stunden");
  }

  void refill() override {
    const auto backups = BackupManager::list_backups();
    found_.set(backups ? fmt::format("{} Backup(s) gefunden.", backups->size()) : "");
    history_.fill(backups, "Noch keine Sicherung im Verlauf.");
    follow_selection();
  }

 private:
  void follow_selection() { for_selected_.set_sensitive(history_.selected()); }

  background::Busy busy(const char* doing) { return {{create_, choose_, refresh_, below_}, &status_, doing}; }

  void create() {
    background::run(
        *this, busy("Backup wird erstellt…"),
        // Without the stop: at the day's end people press the button and close the window, and count on the backup.
        [note = note_.typed()](const base::Progress& progress) {
          return BackupManager::create_backup(note, {progress.listener, {}});
        },
        [this](const Result<BackupRecord>& made) {
          refill();
          if (made) schedule_.succeeded();
          status_.report(made, made ? fmt::format("Backup erfolgreich: {} ({})", made->filename, size_of(*made)) : "");
        });
    note_.set("");
  }

  void switch_automatic() {
    schedule_.stop();
    if (!automatic_.get_active()) return automatic_status_.say("Auto-Backup deaktiviert.");
    const auto hours = hours_.value();
    if (!hours) {
      automatic_.set_active(false);
      return automatic_status_.failed(hours.error().text);
    }
    schedule_.start(static_cast<unsigned>(*hours));
    automatic_status_.say(fmt::format("Auto-Backup aktiviert (alle {} Stunden).", schedule_.hours));
  }

  void show_automatic() {
    if (const auto& made = schedule_.last)
      automatic_status_.report(*made, *made ? "Auto-Backup erstellt: " + (*made)->filename : "",
                               "Auto-Backup fehlgeschlagen: ");
  }

  using Restore = std::function<Result<std::string>(const base::Progress&)>;

  void ask_to_restore_selected() {
    if (const BackupRecord* selected = history_.selected())
      ask_to_restore(selected->filename, [backup = *selected](const base::Progress& progress) {
        return BackupManager::restore_backup(backup, progress);
      });
  }

  void choose() {
    choose_file(this,
                {.kind = FileRequest::Kind::open,
                 .title = "Backup-Datei auswählen",
                 .filters = {{"SQLite-Datenbank (*.db)", {"*.db", "*.sqlite", "*.sqlite3"}}, {"Alle Dateien", {"*"}}}},
                on(&BackupPage::ask_to_restore_file));
  }

  void ask_to_restore_file(const std::filesystem::path& file) {
    if (file.empty()) return status_.failed("Pfad konnte nicht gelesen werden.");
    ask_to_restore(file.filename().string(),
                   [file](const base::Progress& progress) { return BackupManager::restore_from_file(file, progress); });
  }

  void ask_to_restore(const std::string& name, const Restore& work) {
    ask(this,
        {"Datenbank wiederherstellen?",
         fmt::format("Die aktuelle Datenbank wird durch die Sicherung „{}“ ersetzt.\n"
                     "Eine Sicherheitskopie der aktuellen DB wird automatisch erstellt.\n\nFortfahren?",
                     name),
         "Yes", "No"},
        on(&BackupPage::restore, work));
  }

  // Until it has ended, nobody shall work on what is being replaced, nor miss how it ended.
  void restore(const Restore& work) {
    auto& window = dynamic_cast<Gtk::Window&>(*get_root());
    sigc::connection stays_open = window.signal_close_request().connect([] { return true; }, false);
    background::run(*this, {{*window.get_child()}, &status_, "Wiederherstellung läuft…"}, work,
                    [this, stays_open, before = stored_account()](const Result<std::string>& safety_copy) mutable {
                      stays_open.disconnect();
                      show_restored(safety_copy, before);
                    });
  }

  void show_restored(const Result<std::string>& safety_copy, const std::optional<User>& before) {
    if (!status_.report(safety_copy)) return refill();
    db::restore_stamp::remember();
    const AppState state = state_;  // the page goes with its window
    const std::optional<User> now = stored_account();
    // Where nobody had a password yet, everybody could become anybody by restoring twice.
    const bool same = before && now && now->is_active && now->password_hash == before->password_hash &&
                      now->password_salt == before->password_salt && now->roles == before->roles;
    state.set_current_patient_id(0);  // in the backup that id may be somebody else's
    activate_action("session.begin-anew", Glib::Variant<gint64>::create(same ? now->id : 0));
    show_message(state.get_app()->get_active_window(), "Wiederherstellung erfolgreich!",
                 "Sicherheitskopie: " + *safety_copy);
  }

  // What the database knows of whoever is logged in.
  std::optional<User> stored_account() const {
    const std::optional<User> user = state_.get_current_user();
    return user ? with_store(&UserDb::get_user_by_id, user->id).value_or(std::nullopt) : std::nullopt;
  }

  void ask_to_remove() {
    if (const BackupRecord* backup = history_.selected())
      ask_to_delete(this, fmt::format("Backup „{}“ löschen?", backup->filename), on(&BackupPage::remove, *backup));
  }

  void remove(const BackupRecord& backup) {
    status_.report(BackupManager::delete_backup(backup), fmt::format("Backup „{}“ gelöscht.", backup.filename));
    history_.keep_order();
    refill();
  }

  AppState state_;
  Schedule& schedule_ = Schedule::of_program();
  TextField note_{"Notiz (optional, z. B. 'Vor Update 2.0')"};
  Button create_{"Backup erstellen", on(&BackupPage::create)};
  SpinField hours_{1, 720};
  Gtk::ToggleButton automatic_{"Auto-Backup aktivieren"};
  Button choose_{"Datei auswählen & wiederherstellen", on(&BackupPage::choose)};
  Button& refresh_ = refresh_button(on(&BackupPage::refill), "Verlauf aktualisieren");
  StatusLine status_, automatic_status_;
  RecordList<BackupRecord> history_;
  Label found_;
  Gtk::Box& for_selected_ = row({});
  Gtk::Box& below_ = row({for_selected_});  // locked during work, whatever is selected
};

}  // namespace

Page* create_backup_page(const AppState& state) { return &make<BackupPage>(state); }

}  // namespace ui::backup_admin
