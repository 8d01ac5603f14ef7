#include "ui/shell/app_window.h"

#include <functional>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "base/files.h"
#include "business/admin/backup.h"
#include "support/hand.h"
#include "support/invoices.h"
#include "support/screen.h"
#include "ui/kit/keyboard.h"
#include "ui/shell/pages.h"

using namespace ui;

namespace {

struct AppWindow : testing::Test {
  AppWindow() {
    setenv("KX_AUTO_LOGIN", "admin", 1);
    unsetenv("KX_FAKE_FLATPAK");
  }

  void start() {
    app_window::start_app(screen.app, screen.state);
    screen.until([&] { return window().get_surface()->get_mapped(); });
  }
  static Gtk::Window& window() { return *support::Screen::windows().front(); }
  static std::string page() { return support::Screen::all<Gtk::Stack>().front()->get_visible_child_name(); }

  // What the sidebar offers, by its texts.
  static std::map<std::string, Gtk::Button*> entries() {
    std::map<std::string, Gtk::Button*> found;
    Gtk::Widget* sidebar = nullptr;
    for (Gtk::ScrolledWindow* scrolled : support::Screen::all<Gtk::ScrolledWindow>())
      if (scrolled->has_css_class("sidebar")) sidebar = scrolled;
    for (Gtk::Button* button : support::Screen::all<Gtk::Button>())
      if (const auto* content = dynamic_cast<Gtk::Box*>(button->get_child()); content && button->is_ancestor(*sidebar))
        found[dynamic_cast<const Gtk::Label&>(*content->get_last_child()).get_text()] = button;
    for (const char* other : {"Ansichtsprofil", "GlobalPatient", "Seite suchen …", "Abmelden"}) found.erase(other);
    return found;
  }

  support::Screen screen;
};

std::string joined(const std::map<std::string, Gtk::Button*>& entries) {
  std::string names;
  for (const auto& [name, button] : entries) names += name + ";";
  return names;
}

}  // namespace

TEST_F(AppWindow, EveryPageHasItsEntry) {
  setenv("KX_FAKE_FLATPAK", "1", 1);
  start();
  EXPECT_EQ(page(), "dashboard");
  std::set<std::string> opened = {"dashboard"}, expected;
  for (const auto& [name, button] : entries()) {
    g_signal_emit_by_name(button->gobj(), "clicked");
    opened.insert(page());
    EXPECT_NE(button->get_state_flags() & Gtk::StateFlags::CHECKED, Gtk::StateFlags()) << name;
  }
  for (const pages::Page& each : pages::all()) expected.insert(each.key);
  EXPECT_EQ(opened, expected);
}

TEST_F(AppWindow, FindsEveryPageByItsNameInTheSidebar) {
  start();
  std::map<std::string, std::string> found_as;
  for (const auto& [name, button] : entries()) {
    g_signal_emit_by_name(button->gobj(), "clicked");
    const auto opened = std::ranges::find(pages::all(), page(), &pages::Page::key);
    found_as[name] = opened->label + "  " + opened->category;
  }
  screen.click("Seite suchen …");
  for (const auto& [name, result] : found_as) {
    screen.type("Seitenname eingeben …", name);
    EXPECT_TRUE(screen.until([&, &result = result] { return screen.shows(result); }, std::chrono::seconds(2))) << name;
  }
  screen.type("Seitenname eingeben …", "sis dokumentation ");
  EXPECT_TRUE(screen.until([&] { return screen.shows(found_as["SIS-Dokumentation"]); }));
}

TEST_F(AppWindow, TheSidebarFollowsThePageSearch) {
  start();
  support::Hand hand;
  for (const auto& [name, result] :
       {std::pair("Benutzerverwaltung", "Benutzerverwaltung  Verwaltung"), {"Analyse", "Analyse  Übersicht"}}) {
    hand.key("ctrl+f");
    screen.type("Seitenname eingeben …", name);
    ASSERT_TRUE(screen.until([&, &result = result] { return screen.shows(result); }));
    hand.click(result);
    Gtk::Button& entry = *entries().at(name);
    EXPECT_NE(entry.get_state_flags() & Gtk::StateFlags::CHECKED, Gtk::StateFlags()) << name;
    Gtk::Widget& sidebar = *entry.get_ancestor(Gtk::ScrolledWindow::get_type());
    double left = 0, top = 0;
    entry.translate_coordinates(sidebar, 0, 0, left, top);
    EXPECT_TRUE(top >= 0 && top + entry.get_height() <= sidebar.get_height()) << name << " at " << top;
  }
}

TEST_F(AppWindow, ThePageSearchLeadsIntoThePageAlsoWhereThatIsInFront) {
  start();
  screen.state.navigate("settings");
  support::Hand hand;
  for (const char* key : {"ctrl+f", "Escape"}) hand.key(key);  // which scrolls to its button
  hand.click("Seite suchen …");
  hand.type("einstell");
  hand.key("Tab");
  hand.key("Return");
  EXPECT_EQ(page(), "settings");
  EXPECT_TRUE(keyboard::is_in(*screen.all<Gtk::Stack>().front()->get_visible_child()));
}

TEST_F(AppWindow, TurningThePageClosesTheSidebarsMenu) {
  start();
  screen.click("Ansichtsprofil");
  EXPECT_TRUE(screen.shows("Buchhaltung"));
  screen.state.navigate("user_admin");  // far down, so the sidebar scrolls
  screen.settle();
  EXPECT_FALSE(screen.shows("Buchhaltung"));
}

TEST_F(AppWindow, OffersAGuestOnlyWhatIsOpenToGuests) {
  setenv("KX_AUTO_LOGIN", "gast", 1);
  start();
  EXPECT_EQ(joined(entries()), "Beratungsbesuch §37.3;Dienstplan;Kalender;Pinnwand;");
  EXPECT_FALSE(screen.shows("GlobalPatient"));
  screen.click("Seite suchen …");
  screen.type("Seitenname eingeben …", "verwaltung");
  EXPECT_FALSE(screen.until([&] { return screen.shows("Benutzerverwaltung"); }, std::chrono::milliseconds(300)));
  screen.type("Seitenname eingeben …", "SCHICHT");
  EXPECT_TRUE(screen.until([&] { return screen.shows("Dienstplan  Planung"); }));
  screen.click("Dienstplan  Planung");
  EXPECT_EQ(page(), "dienstplan");
}

TEST_F(AppWindow, ShowsTheMenuOfTheProfileInUse) {
  screen.state.set_startup_profile("formulare");
  start();
  EXPECT_EQ(joined(entries()), "Beratungsbesuch §37.3;Menüverwaltung;Pflegegradantrag;Profil: Formulare;");
  screen.click("Profil: Formulare");
  screen.click("Buchhaltung");
  const std::string billing =
      "Abrechnung;Budget-Überwachung;DTA-Schnittstelle;Kassenanbindung;Kostenträger;Leistungskatalog;Menüverwaltung;"
      "Patienten/Kunden;";
  EXPECT_EQ(joined(entries()), billing + "Profil: Buchhaltung;Verordnungen;");
  screen.click("Abmelden");  // the switches are remembered
  EXPECT_EQ(joined(entries()), billing + "Verordnungen;");
}

TEST_F(AppWindow, EndsForAnAccountThatWasDeactivated) {
  support::Tables tables(screen.folder);
  const std::string today = base::dates::format(base::dates::today());
  for (const char* name : {"Ahorn", "Zeder"})
    tables.add_invoice(tables.add(support::patient(name)), today.substr(0, 7), "SGB V", {10});
  tables.run(R"(
    UPDATE invoices SET status = iif(id = 1, 'erstellt', 'gesendet');
    INSERT INTO medications (patient_id, name, created_at, updated_at) VALUES (1, 'ASS', datetime('now'), datetime('now'));
    INSERT INTO tbl_annahmestelle (betriebsnummer, name, erstellt_am, aktualisiert_am)
      VALUES ('87654321', 'Nord', datetime('now'), datetime('now'));
    INSERT INTO tbl_invoice_channel (rechnung_id, annahmestelle_id, kanal_code) VALUES (1, 1, 'smtp'))");
  const auto stored = [&] {
    return tables.rows("SELECT COUNT(*), group_concat(sync_token IS NULL) FROM users") +
           tables.rows("SELECT group_concat(status) FROM invoices") + tables.rows("SELECT COUNT(*) FROM app_settings") +
           tables.rows("SELECT COUNT(*) FROM tbl_invoice_channel") + tables.rows("SELECT COUNT(*) FROM medications");
  };
  const std::string before = stored();
  const auto open = [&](const char* page, std::initializer_list<const char*> clicks) {
    return [&, page, clicks = std::vector(clicks)] {
      screen.state.navigate(page);
      screen.settle();
      for (const char* text : clicks) screen.click(text);
    };
  };
  const auto create = [&] {
    screen.type("Benutzername:", "neu");
    screen.type("Anzeigename:", "Neu");
    screen.click("Anlegen");
  };
  const std::string file = screen.folder.path() / "export.json";
  base::take(base::files::write(file, "{}"));
  const auto choose = [&] {
    open("data_import", {"JSON-Datei auswählen"})();
    screen.choose_file(file);
    screen.finish_work();
  };
  const auto report = [&] {
    screen.type("Empfänger-Telematik-ID (z.B. Arztpraxis)", "praxis");
    screen.type("Patienten-ID (z.B. 1, 2, 3…)", "1");
    screen.click("Pflegebericht senden");
  };
  const auto back_up = [&] {
    open("backup", {"Backup erstellen"})();
    screen.finish_work();
  };
  const auto choose_invoice = [&] {
    open("kassenanbindung", {"Kanal anlegen"})();
    screen.finish_work();
    screen.choose("Rechnung",
                  "#2 · " + tables.rows("SELECT invoice_number FROM invoices WHERE id = 2") + " · Eva Zeder · ");
  };
  const std::function<void()> steps[][2] = {
      {[] {}, [&] { screen.state.navigate("backup"); }},
      {back_up,
       [&] {
         for (const char* text : {"success", "Löschen", "OK"}) screen.click(text);
       }},
      {open("user_admin", {"Neuen Benutzer anlegen"}), create},
      {open("user_admin", {"Bearbeiten"}), [&] { screen.click("Token entfernen"); }},
      {open("data_export", {}), [&] { screen.click("Export starten"); }},
      {choose, [&] { screen.click("Import starten"); }},
      {open("settings", {}),
       [&] {
         screen.type("BIC:", "BYLADEM1001");
         screen.click("Einstellungen speichern");
       }},
      {open("ti", {"KIM (Kommunikation)"}), report},
      {open("billing", {}), [&] { screen.click("Neue Rechnung erstellen"); }},
      {open("billing", {"Eva Ahorn"}), [&] { screen.click("Als gesendet markieren"); }},
      {open("billing", {"Eva Zeder", "Als bezahlt markieren"}), [&] { screen.click("Markieren"); }},
      {open("patients", {"Zeder, Eva", "Löschen"}), [&] { screen.click("OK"); }},
      {[&] {
         screen.state.set_current_patient_id(1);
         open("medication", {"Löschen"})();
       },
       [&] { screen.click("OK"); }},
      {choose_invoice, [&] { screen.click("Kanal anlegen", 2); }},
      {open("kassenanbindung", {}),
       [&] {
         screen.finish_work();
         screen.click("Übermitteln");
       }},
  };
  for (const auto& [prepare, last] : steps) {
    start();
    prepare();
    screen.folder.database().exec("UPDATE users SET is_active = 0 WHERE username = 'admin'");
    last();
    EXPECT_TRUE(screen.until([&] { return screen.shows("Ihr Konto wurde deaktiviert oder gelöscht."); }));
    screen.click("OK");
    EXPECT_FALSE(screen.shows("Abmelden"));
    EXPECT_EQ(stored(), before);
    EXPECT_EQ(screen.windows().size(), 1u);
    window().close();
    screen.folder.database().exec("UPDATE users SET is_active = 1");
  }

  // Whoever is no administrator any more has lost those pages, but nothing that was typed elsewhere.
  const auto demote = [&] { screen.folder.database().exec("DELETE FROM user_roles WHERE user_id = 1"); };
  const auto expect_told = [&] {
    EXPECT_TRUE(screen.until([&] { return screen.shows("Die Rollen Ihres Kontos wurden geändert."); }));
    screen.click("OK");
  };
  start();
  open("user_admin", {"Neuen Benutzer anlegen"})();
  demote();
  create();
  expect_told();
  EXPECT_EQ(stored(), before);
  window().close();
  screen.folder.database().exec("INSERT INTO user_roles SELECT 1, id FROM roles WHERE name = 'admin'");
  start();
  open("payer", {"Neuer Eintrag"})();
  demote();
  screen.type("Name:", "AOK");
  screen.type("IK-Nummer:", "182114819");
  screen.click("Speichern");
  EXPECT_EQ(tables.rows("SELECT name FROM payers"), "AOK");
  screen.state.navigate("backup");
  expect_told();
}

TEST_F(AppWindow, StoresNothingAfterSomebodyElsesRestore) {
  const auto backup = base::take(business::backup::BackupManager::create_backup(""));
  SQLite::Database database = screen.folder.database();
  start();
  screen.state.navigate("ti");
  screen.settle();
  screen.type("Telematik-ID:", "3-1");
  std::thread([&] { base::take(business::backup::BackupManager::restore_backup(backup)); }).join();
  screen.click("Konfiguration speichern");
  const char* const restored = "Diese Fenster zeigen noch die Daten von vorher";
  ASSERT_TRUE(screen.until([&] { return screen.shows(restored); }));
  EXPECT_EQ(support::value(database, "SELECT telematik_id FROM ti_config"), "");
  screen.click("Zurück");
  screen.click("OK");  // the page's own message
  EXPECT_EQ(screen.typed("Telematik-ID:"), "3-1");
  screen.state.navigate("tasks");
  ASSERT_TRUE(screen.until([&] { return screen.shows(restored); }));
  screen.click("Neu anmelden");
  screen.settle();
  screen.state.navigate("tasks");
  EXPECT_EQ(page(), "tasks");
}

TEST_F(AppWindow, LogsOutAndInAgainWithoutPilingUp) {
  start();
  screen.state.set_current_patient_id(7);
  int ended = 0;
  const auto watch = [&](Gtk::Widget& widget) {
    g_object_set_data_full(G_OBJECT(widget.gobj()), "test", &ended,
                           [](gpointer count) { ++*static_cast<int*>(count); });
  };
  for (int login = 1; login <= 10; ++login) {
    watch(window());
    watch(*screen.all<Gtk::Stack>().front());
    screen.click("Abmelden");
    EXPECT_EQ(screen.windows().size(), 1);
    EXPECT_EQ(ended, 2 * login);
  }
  EXPECT_FALSE(screen.shows("Patient #7")) << "whom somebody else had chosen";
}
