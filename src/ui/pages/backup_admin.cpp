#include "ui/pages/backup_admin.h"

#include "base/text.h"
#include "business/admin/backup.h"
#include "db/patient_db.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using app_state::AppState;
using business::backup::BackupManager;
using business::backup::BackupRecord;

namespace ui::backup_admin {
namespace {

std::string excerpt(const BackupRecord& backup) {
  return backup.checksum.size() > 16 ? base::text::first(backup.checksum, 16) + "…" : backup.checksum;
}

std::string size_of(const BackupRecord& backup) { return BackupManager::format_size(backup.file_size_bytes); }

class BackupPage : public Page {
 public:
  explicit BackupPage(AppState state)
      : Page("Datensicherung",
             "Datensicherung & Wiederherstellung — Erstellen und Verwalten von SQLite-Datenbanksicherungen. "
             "SHA-256-Integritätsprüfung inklusive."),
        state_(std::move(state)) {
    hours_.set(24);
    automatic_.signal_toggled().connect(on(&BackupPage::switch_automatic));
    history_.add_text("Datum / Uhrzeit",
                      [](const BackupRecord& backup) { return base::dates::shown(backup.created_at); });
    history_.add_text("Dateiname", &BackupRecord::filename);
    history_.add_text("Größe", size_of);
    history_.add_text("Status", &BackupRecord::status);
    history_.add_text("SHA-256 (Auszug)", excerpt);
    history_.make_selectable();
    history_.signal_selected().connect(on(&BackupPage::follow_selection));
    append_to(for_selected_, {button("Wiederherstellen", on(&BackupPage::ask_to_restore_selected)),
                              button("Löschen", on(&BackupPage::ask_to_remove)).destructive()});
    append_to(below_,
              {found_, spacer(), refresh_button(on(&BackupPage::refill), "Verlauf aktualisieren"), for_selected_});
    add({row({wide(note_), create_.suggested()}),
         row({captioned("Automatisches Backup alle", hours_), text("Stunden"), automatic_}),
         row({text("Backup-Datei importieren:"), choose_}), status_, heading("Backup-Verlauf"), history_, below_});
  }

  void refill() override {
    const auto backups = BackupManager::list_backups();
    found_.set(backups ? fmt::format("{} Backup(s) gefunden.", backups->size()) : "");
    history_.fill(backups, "Noch keine Sicherung im Verlauf.");
    follow_selection();
  }

 private:
  void follow_selection() { for_selected_.set_sensitive(history_.selected()); }

  // One job at a time: an automatic backup that falls due meanwhile comes after it.
  template <class Work, class Then>
  void run(const char* doing, Work work, Then then) {
    working_ = true;
    background::run(*this, {{create_, choose_, below_}, &status_, doing}, std::move(work), [this, then](auto outcome) {
      working_ = false;
      refill();
      then(outcome);
      if (auto due = std::exchange(due_note_, {})) back_up_automatically(*due);
    });
  }

  template <class Then>
  void back_up(const std::string& note, Then then) {
    run(
        "Backup wird erstellt…",
        [note](const base::Progress& progress) { return BackupManager::create_backup(note, progress); }, then);
  }

  void create() {
    back_up(note_.typed(), [this](const Result<BackupRecord>& made) {
      status_.report(made, made ? fmt::format("Backup erfolgreich: {} ({})", made->filename, size_of(*made)) : "");
    });
    note_.set("");
  }

  void switch_automatic() {
    timer_.disconnect();
    due_note_.reset();
    if (!automatic_.get_active()) return status_.say("Auto-Backup deaktiviert.");
    const auto hours = static_cast<unsigned>(hours_.value());
    const std::string note = fmt::format("Auto-Backup (alle {} h)", hours);
    timer_ = Glib::signal_timeout().connect_seconds(on(&BackupPage::back_up_automatically, note), hours * 3600);
    status_.say(fmt::format("Auto-Backup aktiviert (alle {} Stunden).", hours));
  }

  bool back_up_automatically(const std::string& note) {
    if (working_) {
      due_note_ = note;
      return true;
    }
    back_up(note, [this](const Result<BackupRecord>& made) {
      status_.report(made, made ? "Auto-Backup erstellt: " + made->filename : "", "Auto-Backup fehlgeschlagen: ");
    });
    return true;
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

  void restore(const Restore& work) {
    if (working_) return status_.warn("Gerade läuft ein Auto-Backup. Bitte stellen Sie danach wieder her.");
    run("Wiederherstellung läuft…", work, [this](const Result<std::string>& safety_copy) {
      if (status_.report(safety_copy, "Wiederherstellung erfolgreich! Sicherheitskopie: " + safety_copy.value_or("")))
        follow_restored_data();
    });
  }

  // The backup brought its own triggers, or none, and need not know the global patient.
  void follow_restored_data() {
    if (const auto user = state_.get_current_user()) state_.set_current_user(*user);
    const std::int64_t id = state_.get_current_patient_id().value_or(0);
    const bool known = with_store(&db::patient_db::PatientDb::get_by_id, id).value_or(std::nullopt).has_value();
    state_.set_current_patient_id(known ? id : 0);
  }

  void ask_to_remove() {
    if (const BackupRecord* backup = history_.selected())
      ask_to_delete(this, fmt::format("Backup „{}“ löschen?", backup->filename), on(&BackupPage::remove, *backup));
  }

  void remove(const BackupRecord& backup) {
    status_.report(BackupManager::delete_backup(backup), fmt::format("Backup „{}“ gelöscht.", backup.filename));
    refill();
  }

  AppState state_;
  bool working_ = false;
  std::optional<std::string> due_note_;
  sigc::connection timer_;
  TextField note_{"Notiz (optional, z. B. 'Vor Update 2.0')"};
  Button create_{"Backup erstellen", on(&BackupPage::create)};
  SpinField hours_{1, 720};
  Gtk::ToggleButton automatic_{"Auto-Backup aktivieren"};
  Button choose_{"Datei auswählen & wiederherstellen", on(&BackupPage::choose)};
  StatusLine status_;
  RecordList<BackupRecord> history_;
  Label found_;
  Gtk::Box &for_selected_ = row({}), &below_ = row({});
};

}  // namespace

Page* create_backup_page(const AppState& state) { return &make<BackupPage>(state); }

}  // namespace ui::backup_admin
