#include <gtest/gtest.h>

#include "base/files.h"
#include "db/all_stores.h"
#include "db/approval_queue_db.h"
#include "db/with_store.h"
#include "support/patients.h"
#include "support/screen.h"

namespace fs = std::filesystem;
using base::take;
using db::approval_queue_db::ApprovalQueueDb;
using support::Screen;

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
  std::string value(const char* sql) {
    SQLite::Database database = screen.folder.database();
    return support::value(database, sql);
  }

  Screen screen;
};

TEST_F(AdminPages, ARestoreAsksFirstAndPutsChangeCaptureBack) {
  open("backup");
  run("Backup erstellen");
  EXPECT_TRUE(Screen::shows("Backup erfolgreich: kestrowandelin_"));
  screen.log_in("admin");
  add("Später");

  Screen::click("success");
  Screen::click("Wiederherstellen");
  run("No");
  EXPECT_EQ(value("SELECT COUNT(*) FROM patients"), "2");
  Screen::click("Wiederherstellen");
  run("Yes");
  EXPECT_TRUE(Screen::shows("Wiederherstellung erfolgreich! Sicherheitskopie: kestrowandelin.db.pre-restore."));
  EXPECT_EQ(value("SELECT COUNT(*) FROM patients"), "1");
  EXPECT_FALSE(Screen::shows("Bitte melden Sie sich neu an."));
  screen.folder.database().exec("UPDATE patients SET city = 'Ulm'");
  EXPECT_EQ(value("SELECT COUNT(*) FROM sync_log"), "1");
}

TEST_F(AdminPages, TheSettingsShowWhatARestoreBroughtBack) {
  screen.folder.database().exec("INSERT INTO app_settings VALUES ('company_iban', 'DE02')");
  open("backup");
  run("Backup erstellen");
  open("settings");
  Screen::type("IBAN:", "falsch");
  Screen::type("Stadt:", "Ulm");
  Screen::click("Einstellungen speichern");
  Screen::click("OK");
  Screen::type("Stadt:", "Neu-Ulm");
  open("backup");
  open("settings");
  EXPECT_EQ(Screen::typed("Stadt:"), "Neu-Ulm");

  open("backup");
  Screen::click("success");
  Screen::click("Wiederherstellen");
  run("Yes");
  open("settings");
  EXPECT_EQ(Screen::typed("IBAN:"), "DE02");
  EXPECT_EQ(Screen::typed("Stadt:"), "");
}

TEST_F(AdminPages, AfterARestoreNobodyWorksUnderAnotherPersonsId) {
  open("backup");
  run("Backup erstellen");
  screen.folder.database().exec("UPDATE users SET username = 'chefin' WHERE username = 'admin'");
  screen.log_in("chefin");
  screen.state.set_current_patient_id(1);
  Screen::click("success");
  Screen::click("Wiederherstellen");
  run("Yes");
  EXPECT_TRUE(Screen::shows("Bitte melden Sie sich neu an."));
  EXPECT_EQ(screen.state.get_current_user()->id, 0);
  EXPECT_FALSE(screen.state.get_current_patient_id());
}

// Lets every timer expire that would take a day; how many there were.
int let_a_day_pass() {
  const guint newest = g_idle_add([](gpointer) { return 0; }, nullptr);
  int expired = 0;
  for (guint id = 1; id < newest; ++id) {
    GSource* timer = g_main_context_find_source_by_id(nullptr, id);
    if (!timer || g_source_get_ready_time(timer) < g_get_monotonic_time() + 23 * G_TIME_SPAN_HOUR) continue;
    g_source_set_ready_time(timer, 0);
    ++expired;
  }
  return expired;
}

TEST_F(AdminPages, AutomaticBackupsOutlastALogoutAndEndWithTheirSwitch) {
  open("backup");
  Screen::click("Auto-Backup aktivieren");
  screen.state.get_window()->close();
  ASSERT_TRUE(Screen::until([&] { return !screen.state.get_window(); }));
  EXPECT_EQ(let_a_day_pass(), 1);
  Screen::settle();
  Screen::finish_work();
  EXPECT_EQ(value("SELECT group_concat(notes) FROM backup_history"), "Auto-Backup (alle 24 h)");

  open("backup");
  EXPECT_TRUE(Screen::shows("Auto-Backup erstellt: "));
  Screen::click("Backup erstellen");
  EXPECT_EQ(let_a_day_pass(), 1);
  Screen::settle();
  Screen::finish_work();
  EXPECT_TRUE(Screen::shows("3 Backup(s) gefunden."));
  Screen::click("Auto-Backup aktivieren");
  EXPECT_EQ(let_a_day_pass(), 0);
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
}

TEST_F(AdminPages, AProposalIsApprovedThenAppliedAndTheFiguresShowIt) {
  take(take(ApprovalQueueDb::open())
           .propose({.payload_json = R"({"patient_id":1,"service_type":"Waschen",
      "service_date":"2025-03-04","duration_minutes":30,"performed_by":"Uta"})",
                     .summary = "Kamm & <Bürste>"}));
  open("analytics");
  EXPECT_TRUE(Screen::shows("Keine letzten Aktivitäten."));
  open("approvals");
  EXPECT_TRUE(Screen::shows("[offen] — Kamm & <Bürste>"));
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
