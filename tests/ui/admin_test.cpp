#include <thread>

#include <gtest/gtest.h>

#include "base/files.h"
#include "db/all_stores.h"
#include "db/approval_queue_db.h"
#include "db/restore_stamp.h"
#include "db/with_store.h"
#include "support/patients.h"
#include "support/screen.h"
#include "support/timers.h"
#include "ui/kit/background.h"
#include "ui/shell/app_window.h"

namespace fs = std::filesystem;
using base::take;
using db::approval_queue_db::ApprovalQueueDb;
using support::Screen;
using namespace std::chrono_literals;

namespace {

struct AdminPages : testing::Test {
  AdminPages() {
    take(db::open_all_stores());
    add("Adler & Söhne");
  }

  static void add(const char* name) {
    take(db::with_store(&db::patient_db::PatientDb::insert, support::patient(name)));
  }
  static void run(const char* button, int nth = 1) {
    Screen::click(button, nth);
    Screen::finish_work();
  }
  void open(const char* page) {
    screen.open(page);
    Screen::finish_work();
  }
  // In a main window, with its sidebar.
  void begin_as(const char* username) {
    screen.log_in(username);
    ui::app_window::build_ui(screen.app, screen.state);
    open("backup");
  }
  static void make_backup() {
    run("Backup erstellen");
    EXPECT_TRUE(Screen::shows("Backup erfolgreich: kestrowandelin_"));
  }
  static void restore() {
    Screen::click("success");
    Screen::click("Wiederherstellen");
    run("Yes");
    Screen::click("OK");
  }
  std::string value(const char* sql) {
    SQLite::Database database = screen.folder.database();
    return support::value(database, sql);
  }

  Screen screen;
};

TEST_F(AdminPages, ARestoreAsksFirstThenBeginsAnew) {
  begin_as("admin");
  make_backup();
  add("Später");
  Screen::click("success");
  Screen::click("Wiederherstellen");
  run("No");
  EXPECT_EQ(value("SELECT COUNT(*) FROM patients"), "2");

  db::restore_stamp::remember();
  std::thread([] { take(db::restore_stamp::leave()); }).join();  // somebody else was faster
  Screen::click("Wiederherstellen");
  run("Yes");
  EXPECT_TRUE(Screen::shows("Inzwischen wurde eine Datensicherung wiederhergestellt."));
  EXPECT_EQ(value("SELECT COUNT(*) FROM patients"), "2");
  Screen::click("Zurück");
  db::restore_stamp::remember();

  screen.state.set_current_patient_id(2);
  Gtk::Window* before = screen.state.get_window();
  SQLite::Database busy = screen.folder.database();
  busy.exec("BEGIN IMMEDIATE");
  Screen::click("Wiederherstellen");
  Screen::click("Yes");
  before->close();
  EXPECT_TRUE(before->get_visible());
  EXPECT_FALSE(before->get_child()->is_sensitive());
  busy.exec("ROLLBACK");
  Screen::finish_work();

  EXPECT_TRUE(Screen::shows("Wiederherstellung erfolgreich!"));
  EXPECT_TRUE(Screen::shows("Sicherheitskopie: kestrowandelin.db.pre-restore."));
  Screen::click("OK");
  EXPECT_EQ(Screen::windows(), std::vector{screen.state.get_window()});
  EXPECT_TRUE(Screen::shows("Abmelden"));
  EXPECT_EQ(screen.state.get_current_user()->username, "admin");
  EXPECT_FALSE(screen.state.get_current_patient_id());
  EXPECT_EQ(value("SELECT COUNT(*) FROM patients"), "1");
  screen.folder.database().exec("UPDATE patients SET city = 'Ulm'");
  EXPECT_EQ(value("SELECT COUNT(*) FROM sync_log"), "1");
}

TEST_F(AdminPages, TheSettingsShowWhatARestoreBroughtBack) {
  screen.folder.database().exec("INSERT INTO app_settings VALUES ('company_iban', 'DE02')");
  begin_as("admin");
  make_backup();
  open("settings");
  Screen::type("IBAN:", "DE02120300000000202051");
  Screen::click("Einstellungen speichern");
  Screen::click("OK");

  open("backup");
  restore();
  open("settings");
  EXPECT_EQ(Screen::typed("IBAN:"), "DE02");
  EXPECT_EQ(Screen::typed("Stadt:"), "");
}

TEST_F(AdminPages, AfterARestoreAnotherAccountMustLogIn) {
  begin_as("admin");
  make_backup();
  screen.folder.database().exec("UPDATE users SET password_hash = 'x', password_salt = 'y' WHERE username = 'admin'");
  restore();
  EXPECT_FALSE(screen.state.get_current_user());
  EXPECT_FALSE(Screen::shows("Abmelden"));
  EXPECT_EQ(Screen::windows().size(), 1u);
}

TEST_F(AdminPages, ABackupThatHasBegunOutlastsTheProgramsLastWindow) {
  for (const char* button : {"Backup erstellen", "Auto-Backup aktivieren"}) {
    open("backup");
    SQLite::Database busy = screen.folder.database();
    busy.exec("DROP TABLE backup_history; BEGIN IMMEDIATE");  // it waits where it makes the table anew
    Screen::click(button);
    screen.state.get_window()->close();
    Glib::signal_timeout().connect_once([&] { busy.exec("ROLLBACK"); }, 50);
    ui::background::end();
    EXPECT_EQ(value("SELECT COUNT(*) FROM backup_history"), "1") << button;
  }
  open("backup");
  run("Auto-Backup aktivieren");  // off again, since it belongs to the program
}

TEST_F(AdminPages, AutomaticBackupsOutlastALogoutAndEndWithTheirSwitch) {
  open("backup");
  run("Auto-Backup aktivieren");
  EXPECT_EQ(value("SELECT COUNT(*) FROM backup_history"), "1") << "none was there yet";
  run("Auto-Backup aktivieren");
  run("Auto-Backup aktivieren");
  EXPECT_EQ(value("SELECT COUNT(*) FROM backup_history"), "1") << "the newest is younger than a day";
  screen.folder.database().exec("UPDATE backup_history SET created_at = '2099-01-01 08:00:00', notes = ''");
  run("Auto-Backup aktivieren");
  run("Auto-Backup aktivieren");
  EXPECT_EQ(value("SELECT COUNT(*) FROM backup_history"), "2") << "the newest is from a wrong clock";
  screen.state.get_window()->close();
  ASSERT_TRUE(Screen::until([&] { return !screen.state.get_window(); }));
  const auto look_after = [&](const char* age) {
    screen.folder.database().exec(std::string("UPDATE backup_history SET created_at = datetime('now', ") + age + ")");
    EXPECT_EQ(support::let_pass(5min), 1);
    Screen::settle();
    Screen::finish_work();
  };
  look_after("'-22 hours', 'localtime'");
  look_after("'-25 hours', 'localtime'");
  EXPECT_EQ(value("SELECT COUNT(*) FROM backup_history WHERE notes = 'Auto-Backup (alle 24 h)'"), "2");

  open("backup");
  EXPECT_TRUE(Screen::shows("Auto-Backup erstellt: "));
  Screen::click("Auto-Backup aktivieren");
  EXPECT_EQ(support::let_pass(5min), 0);
}

TEST_F(AdminPages, AnAutomaticBackupThatFailsIsToldOnAnyPageOnce) {
  open("backup");
  fs::remove_all(screen.folder.path() / "backups");
  take(base::files::write(screen.folder.path() / "backups", "in the way"));
  Screen::click("Auto-Backup aktivieren");
  open("tasks");
  EXPECT_TRUE(Screen::shows("Das automatische Backup ist fehlgeschlagen."));
  Screen::click("OK");
  open("backup");
  const auto try_again = [&] {
    run("Auto-Backup aktivieren");
    run("Auto-Backup aktivieren");
  };
  try_again();
  EXPECT_FALSE(Screen::shows("Das automatische Backup ist fehlgeschlagen."));
  fs::remove(screen.folder.path() / "backups");
  try_again();
  fs::remove_all(screen.folder.path() / "backups");
  take(base::files::write(screen.folder.path() / "backups", "in the way"));
  try_again();
  EXPECT_TRUE(Screen::shows("Das automatische Backup ist fehlgeschlagen."));
  Screen::click("OK");
  Screen::click("Auto-Backup aktivieren");
}

TEST_F(AdminPages, AChosenFileThatIsNoDatabaseIsRefused) {
  open("backup");
  take(base::files::write(screen.folder.path() / "a<b.db", "Text"));
  Screen::click("Datei auswählen & wiederherstellen");
  Screen::choose_file(screen.folder.path() / "a<b.db");
  run("Yes");
  EXPECT_TRUE(Screen::shows("Fehler: Die ausgewählte Datei ist keine gültige SQLite-Datenbank."));
}

TEST_F(AdminPages, TheResultOfArchivingOutlastsTheRefresh) {
  add("Zander");
  open("archiving");
  run("Ausgewählte archivieren");
  EXPECT_TRUE(Screen::shows("Bitte wählen Sie nicht archivierte Patienten aus."));
  Screen::click("Eva Zander  (–)");
  run("Ausgewählte archivieren");
  EXPECT_TRUE(Screen::shows("1 von 1 Patient(en) archiviert."));
  EXPECT_TRUE(Screen::shows("2 Patienten, 1 archiviert, 1 ausstehend"));
  EXPECT_TRUE(Screen::shows("Eva Zander  (bis "));

  add(std::string(300, 'x').c_str());
  run("Alle Patienten archivieren");
  EXPECT_TRUE(Screen::shows("2 Datei(en) erfolgreich archiviert."));
  EXPECT_TRUE(Screen::shows("Fehler (1):"));
}

TEST_F(AdminPages, WhatIsExportedCanBeImported) {
  open("data_export");
  Screen::click("Alle abwählen");
  run("Export starten");
  EXPECT_TRUE(Screen::shows("Bitte wählen Sie mindestens eine Entität aus."));
  Screen::click("Patienten");
  run("Export starten");
  EXPECT_TRUE(Screen::shows("Datensätze:\n  • Patienten: 1\n\nDateien:\n  - exports/kestrowandelin_export_"));

  open("data_import");
  Screen::click("JSON-Datei auswählen");
  Screen::choose_file(fs::directory_iterator(screen.folder.path() / "exports")->path());
  Screen::finish_work();
  EXPECT_TRUE(Screen::shows("Gesamt: 1 Datensätze"));
  run("Import starten");
  EXPECT_TRUE(Screen::shows("Keine neuen Datensätze"));
  Screen::choose("Konfliktstrategie:", "Immer einfügen");
  run("Import starten");
  EXPECT_TRUE(Screen::shows("  + Patient Eva Adler & Söhne"));
  screen.folder.database().exec("CREATE TRIGGER no BEFORE INSERT ON patients BEGIN SELECT RAISE(ABORT, 'voll'); END");
  run("Import starten");
  EXPECT_TRUE(Screen::shows("Nicht gespeicherte Datensätze: 1"));
}

TEST_F(AdminPages, AProposalIsApprovedThenAppliedAndTheFiguresShowIt) {
  take(take(ApprovalQueueDb::open())
           .propose({.payload_json = R"({"patient_id":1,"service_type":"Waschen",
      "service_date":"2025-03-04","duration_minutes":30,"performed_by":"Uta"})",
                     .summary = "Kamm & <Bürste>"}));
  open("analytics");
  EXPECT_TRUE(Screen::shows("Keine letzten Aktivitäten."));
  open("approvals");
  EXPECT_TRUE(Screen::shows("[offen] — Kamm & <Bürste>\nPatient: Eva Adler & Söhne (#1)\n"));
  Screen::click("✓ Freigeben");
  EXPECT_TRUE(Screen::shows("0 Anträge · 0 offen insgesamt"));
  Screen::all<Gtk::DropDown>().at(0)->set_selected(5);
  run("▶ Anwenden");
  EXPECT_TRUE(Screen::shows("#1 → Leistung erfasst (id=1)"));
  EXPECT_TRUE(Screen::shows("[angewendet]"));
  open("analytics");
  EXPECT_TRUE(Screen::shows("kx_ui_apply_service — approval_applied (#1)"));
}

TEST_F(AdminPages, TheInventoryKeepsInputThatItCannotStore) {
  open("inventory");
  Screen::type("Bezeichnung *", "Laptop <1>");
  Screen::type("Wert (€)", "viel");
  Screen::click("Gegenstand aufnehmen");
  EXPECT_TRUE(Screen::shows("Wert: Bitte geben Sie einen Betrag ein"));
  Screen::type("Wert (€)", "1.299,50");
  screen.folder.database().exec(
      "CREATE TRIGGER no BEFORE INSERT ON inventory_items BEGIN SELECT RAISE(ABORT, 'voll'); END");
  Screen::click("Gegenstand aufnehmen");
  EXPECT_TRUE(Screen::shows("Fehler: voll"));
  screen.folder.database().exec("DROP TRIGGER no");
  Screen::click("Gegenstand aufnehmen");
  EXPECT_EQ(Screen::typed("Bezeichnung *"), "");
  EXPECT_EQ(value("SELECT name || category || value_eur FROM inventory_items"), "Laptop <1>IT1299.5");

  Screen::click("Als vermisst melden");
  EXPECT_TRUE(Screen::shows("1 Gegenstand/Gegenstände — 1 VERMISST!"));
  Screen::click("Als wieder vorhanden markieren");
  EXPECT_TRUE(Screen::shows("alles vorhanden"));
  Screen::click("Aus Inventarliste entfernen");
  EXPECT_TRUE(Screen::shows("Inventarliste ist leer."));
}

}  // namespace
