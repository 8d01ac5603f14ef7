#include <gtest/gtest.h>

#include "db/all_stores.h"
#include "db/config_db.h"
#include "support/http_server.h"
#include "support/rendezvous_server.h"
#include "support/screen.h"
#include "ui/kit/kit.h"
#include "ui/shell/match_poll.h"

namespace {

using namespace std::chrono_literals;
using db::config_db::text_of;

struct NetworkPages : testing::Test {
  NetworkPages() {
    setenv("KX_WEBSITE_URL", server.url().c_str(), 1);
    setenv("KX_TWOFA_URL", server.url().c_str(), 1);
    base::take(db::open_all_stores());
    screen.log_in("admin");
  }

  void open(const char* page) {
    screen.open(page);
    screen.finish_work();
  }
  // A click, and all the work that it sets off.
  void press(const char* button) {
    screen.click(button);
    screen.finish_work();
  }
  void configure(const char* key, const char* text) {
    base::take(db::with_store(&db::config_db::ConfigDb::set, key, text));
  }
  std::string value(const std::string& sql) { return support::value(database, sql); }

  // The group tokens, or those to be authorised.
  void write_in(int note, const char* text) { screen.all<Gtk::TextView>().at(note)->get_buffer()->set_text(text); }

  void fill_in_entry() {
    screen.click("+ Neuen Eintrag");
    screen.type("Titel *", "Betten & <Pflege>");
    screen.type("Ort / PLZ *", "Köln");
    screen.type("Name / Einrichtung *", "Haus Abendrot");
  }

  support::HttpServer server;
  support::Screen screen;
  SQLite::Database database = screen.folder.database();
};

}  // namespace

TEST_F(NetworkPages, OnlySavingSavesAnEntry) {
  open("pinnwand");
  fill_in_entry();
  screen.click("Abbrechen");
  fill_in_entry();
  screen.type("Ort / PLZ *", "");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Bitte fülle alle Pflichtfelder aus (Titel, Ort, Name)."));
  screen.type("Ort / PLZ *", "Köln");
  database.exec("CREATE TRIGGER full BEFORE INSERT ON pinnwand BEGIN SELECT RAISE(ABORT, 'voll'); END");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Nicht gespeichert: voll"));
  EXPECT_EQ(value("SELECT count(*) FROM pinnwand"), "0");
  database.exec("DROP TRIGGER full");
  screen.click("Suche");
  press("Speichern");
  EXPECT_EQ(value("SELECT type || category FROM pinnwand"), "suchepflegeheim");
  EXPECT_TRUE(screen.shows("Betten & <Pflege>"));
  EXPECT_FALSE(screen.shows("Noch keine Einträge vorhanden."));
}

TEST_F(NetworkPages, APostIsPublishedModeratedAndFetched) {
  open("pinnwand");
  fill_in_entry();
  press("Speichern");
  server.answer("GET /api/captcha", R"({"question":"1 < 2 & 3?","token":"t"})");
  server.answer("POST /api/pinnwand", R"({"id":"s1"})");
  press("Auf Server veröffentlichen");
  EXPECT_TRUE(screen.shows("1 lokal neuer Einträge") && screen.shows("Spam-Schutz: 1 < 2 & 3?"));
  press("Einreichen");
  screen.type("Ergebnis", " ja ");
  press("Einreichen");
  EXPECT_TRUE(screen.shows("1 Einträge eingereicht"));
  EXPECT_TRUE(server.requests().back().ends_with(R"("captcha_token":"t","captcha_answer":"ja"})"));

  const char* posts = R"({"posts":[{"id":"s0","title":"","body":"","category":"","created":1,"status":"pending"},)"
                      R"({"id":"s1","title":"Vom <Server>","body":"","category":"pflegeheim","created":1,)"
                      R"("status":"pending","location":"<i>"}]})";
  server.answer("GET /api/pinnwand?all=1", posts);
  screen.type("Admin-Token (für Moderation)", "geheim");
  screen.click("Speichern");
  press("Moderation");
  const double before = screen.top_of("Eintrag ablehnen");
  press("Eintrag ablehnen");
  EXPECT_TRUE(screen.shows("Ablehnen fehlgeschlagen: HTTP 404 Not Found") && screen.shows("· <i> · s1"));
  EXPECT_EQ(screen.top_of("Eintrag ablehnen"), before) << "a second try would hit a neighbour";
  const auto height = [&] { return screen.all<Gtk::ScrolledWindow>().back()->get_height(); };
  const int height_before = height();
  {
    const auto silence = server.hold_back();
    screen.click("Eintrag ablehnen");
    screen.settle();
    EXPECT_EQ(height(), height_before) << "the last entries would move as soon as there is more room";
  }
  screen.finish_work();
  server.answer("DELETE /api/pinnwand/s0?decision=reject", "");
  screen.find("Eintrag ablehnen")->grab_focus();
  press("Eintrag ablehnen");
  EXPECT_EQ(screen.windows().back()->get_focus(), screen.find("Schließen")) << "the next Enter would publish s1";
  server.answer("DELETE /api/pinnwand/s1?decision=approve", "");
  {
    const auto silence = server.hold_back();
    Gtk::Widget& tick = *screen.find("Eintrag freigeben");
    screen.click("Eintrag freigeben");
    EXPECT_FALSE(tick.is_sensitive());
    screen.click("Schließen");
  }
  screen.finish_work();
  EXPECT_TRUE(screen.shows("s1 freigegeben"));

  server.answer("GET /api/pinnwand", posts);
  press("Vom Server laden");
  EXPECT_TRUE(screen.shows("2 Einträge vom Server geladen") && screen.shows("Vom <Server>"));
}

TEST_F(NetworkPages, AGuestCanNeitherUseNorReadTheAdminToken) {
  configure("pinnwand_admin_token", "geheim");
  screen.log_in("gast");
  open("pinnwand");
  const auto addresses = screen.all<Gtk::Entry>();
  const auto tokens = screen.all<ui::kit::SecretField>();
  ASSERT_EQ(std::pair(addresses.size(), tokens.size()), std::pair(std::size_t{1}, std::size_t{1}));
  EXPECT_FALSE(addresses[0]->is_sensitive());
  EXPECT_FALSE(tokens[0]->is_sensitive());
  EXPECT_EQ(tokens[0]->typed(), "");
  int locked = 0;
  for (const Gtk::Button* button : screen.all<Gtk::Button>())
    locked += !button->is_sensitive() && (button->get_label() == "Speichern" || button->get_label() == "Moderation");
  EXPECT_EQ(locked, 2);
}

TEST_F(NetworkPages, ATypedAdminTokenWaitsToBeSaved) {
  constexpr char token[] = "Admin-Token (für Moderation)";
  const auto typed = [&] { return screen.all<ui::kit::SecretField>().at(0)->typed(); };
  configure("pinnwand_server_url", "https://alt.example");
  open("pinnwand");
  screen.type(token, "neu");
  configure("pinnwand_server_url", "https://neu.example");  // in another window
  open("payer");
  open("pinnwand");
  EXPECT_TRUE(screen.shows("https://neu.example"));
  press("Speichern");
  EXPECT_EQ(text_of("pinnwand_admin_token") + text_of("pinnwand_server_url"), "neuhttps://neu.example");

  screen.type(token, "neuer");
  configure("pinnwand_admin_token", "anderer");
  press("Speichern");
  EXPECT_TRUE(screen.shows("auch anderswo geändert. „Zurücksetzen“ zeigt"));
  EXPECT_EQ(typed(), "neuer");
  press("Zurücksetzen");
  EXPECT_EQ(typed(), "anderer");
}

TEST_F(NetworkPages, OneEndlessPostBuriesNoOther) {
  std::string endless;
  for (int line = 0; line < 5000; ++line) endless += "Werbung\\n";
  const std::string posts = R"({"posts":[{"id":"s1","category":"pflegeheim","created":1,"status":"pending","title":")" +
                            endless + R"(","body":")" + endless + R"("}]})";
  server.answer("GET /api/pinnwand", posts);
  server.answer("GET /api/pinnwand?all=1", posts);
  configure("pinnwand_admin_token", "geheim");
  open("pinnwand");
  for (const char* button : {"Vom Server laden", "Moderation"}) {
    press(button);
    ASSERT_TRUE(screen.shows("Werbung"));
    for (const Gtk::Label* label : screen.all<Gtk::Label>()) EXPECT_LT(label->get_height(), 800) << button;
  }
}

TEST_F(NetworkPages, TheWebsitePageConnectsListsMatchesAndReminds) {
  configure("site_passkey", " abc ");
  configure("pinnwand_admin_token", "geheim");
  open("site_config");
  EXPECT_EQ(text_of("site_passkey"), " abc ");  // opening writes nothing
  EXPECT_EQ(screen.all<Gtk::PasswordEntry>().size(), 1u);
  server.answer("GET /api/me", R"({"member":{"email":"a&b@example.org"}})");
  press("Verbinden / Prüfen");
  EXPECT_TRUE(screen.shows("Verbunden als Mitglied (a&b@example.org)"));

  press("Treffer aktualisieren");
  EXPECT_TRUE(screen.shows("Server antwortete mit Code 404."));
  server.answer("GET /api/me/matches",
                R"({"matches":[{"type":"biete","title":"<b>","km":12.34,"created":1714564800}]})");
  press("Treffer aktualisieren");
  EXPECT_TRUE(screen.shows("Biete <b> — ") && screen.shows(".05.2024 · 12.3 km"));

  press("Jetzt senden");
  EXPECT_TRUE(screen.shows("Gültige Empfänger-E-Mail eingeben."));
  server.answer("POST /api/relay", "");
  screen.type("Empfänger-E-Mail (aus Modul kopieren)", " e@example.org ");
  screen.all<Gtk::DropDown>().front()->set_selected(1);
  press("Jetzt senden");
  EXPECT_TRUE(screen.shows("Rechnungserinnerung an e@example.org wurde übermittelt"));
  EXPECT_NE(server.requests().back().find("die offene Rechnung. Bitte"), std::string::npos);
  screen.click("Trennen");
  EXPECT_EQ(text_of("site_passkey"), "");
}

TEST_F(NetworkPages, AMatchIsAnnouncedOnceAndThePollEndsWithItsWindow) {
  configure("site_passkey", "abc");
  server.answer("GET /api/me/matches", R"({"matches":[{"match_id":"m1"}]})");
  int announced = 0;
  {
    Gtk::Window window;
    window.present();
    ui::match_poll::start(
        window, [&](const auto&, const auto&) { ++announced; }, 100ms);
    ASSERT_TRUE(screen.until([&] { return announced > 0 && server.requests().size() > 3; }));
  }
  screen.finish_work();
  const std::size_t asked = server.requests().size();
  screen.settle();
  EXPECT_EQ(server.requests().size(), asked);
  EXPECT_EQ(announced, 1);
}

TEST_F(NetworkPages, TheSyncPageStoresOnlyWhatPeopleChange) {
  configure("global_broadcast_enabled", "false");
  configure("sync_authorized_tokens", " a, ,b<,a,");
  const std::string rows = value("SELECT count(*) FROM app_config");
  open("sync_config");
  EXPECT_EQ(value("SELECT count(*) FROM app_config"), rows);
  screen.click("Global Broadcasting aktivieren");
  EXPECT_EQ(text_of("global_broadcast_enabled"), "true");
  screen.click("Kostenträger");  // it came on with the master switch
  EXPECT_EQ(text_of("global_broadcast_payer_enabled"), "false");

  write_in(1, " c \nb<\nc");
  screen.click("Hinzufügen");
  screen.click("Token entfernen");
  EXPECT_EQ(text_of("sync_authorized_tokens"), "b<,c");
  write_in(0, " eins \n\n");
  database.exec(
      "CREATE TRIGGER lost AFTER INSERT ON app_config WHEN NEW.value = '' BEGIN INSERT INTO app_config (key, value) "
      "VALUES ('emptied', NEW.key); END");
  screen.click("Generieren");
  EXPECT_EQ(text_of("emptied"), "");
  EXPECT_TRUE(Glib::Regex::match_simple("^eins\npflege(-[0-9a-f]{4}){3}$", text_of("sync_group_token").c_str()));
}

TEST_F(NetworkPages, SyncStartsOnlyPastItsChecksAndStaysStopped) {
  open("sync_config");
  press("Sync starten");
  EXPECT_TRUE(screen.shows("Bitte geben Sie mindestens einen Gruppen-Token ein."));
  write_in(0, " eins \n\n zwei");
  press("Sync starten");
  EXPECT_EQ(text_of("sync_group_token"), "eins\nzwei");
  screen.click("Sync stoppen");
  EXPECT_FALSE(screen.until([&] { return screen.shows("Sync-Dienst läuft"); }, 700ms));

  server.answer("GET /api/v1/health", R"({"status":"ok"})");
  server.answer("GET /api/v1/users/admin",
                R"({"success":true,"username":"admin","twofa_enabled":true,)"
                R"("primary_channel":"totp","enabled_channels":[],"channels_configured":[]})");
  server.answer("POST /api/v1/challenge", R"({"success":true,"message":"","totp_required":true})");
  const auto start_with_code = [&] {
    press("Sync starten");
    screen.type("000000", "123456");
    press("Bestätigen");
  };
  start_with_code();
  EXPECT_TRUE(screen.shows("2FA-Fehler: Falscher 2FA-Code"));
  server.answer("POST /api/v1/verify", "");
  start_with_code();
  EXPECT_TRUE(screen.until(
      [&] { return screen.shows("Sync-Dienst läuft (Gruppe: 2 Gruppen, Benutzer: admin)\n„Sync starten“"); }));
}

TEST_F(NetworkPages, TheSecondFactorsButtonDoesWhatItSays) {
  open("sync_config");
  EXPECT_TRUE(screen.shows("Ihm fehlt ein Passwort."));
  database.exec("UPDATE users SET password_hash = 'x'");
  screen.state.refresh_current_page();
  EXPECT_FALSE(screen.shows("Ihm fehlt"));
  server.answer("GET /api/v1/users/admin", R"({"twofa_enabled":true,"channels_configured":["<totp>",1,"sms"]})");
  press("Status prüfen");
  EXPECT_TRUE(screen.shows("2FA AKTIV – Kanal: totp – Konfiguriert: <totp>, sms"));
  server.answer("GET /api/v1/users/admin", R"({"error":"Wartung"})", 503);
  press("Status prüfen");
  EXPECT_TRUE(screen.shows("Der 2FA-Server nannte keinen Status."));
  server.answer("POST /api/v1/deactivate", R"({"success":"true","message":"Gesperrt"})");
  press("2FA deaktivieren");
  EXPECT_TRUE(screen.shows("Gesperrt"));
  server.answer("POST /api/v1/deactivate", R"({"success":true})");
  press("2FA deaktivieren");
  server.answer("PUT /api/v1/users/admin", R"({"success":true})");
  press("2FA aktivieren");
  EXPECT_TRUE(screen.shows("2FA aktiviert (TOTP)"));
  EXPECT_EQ(server.requests().back(),
            R"(PUT /api/v1/users/admin {"enabled_channels":["totp"],"primary_channel":"totp","twofa_enabled":true})");
  server.answer("POST /api/v1/totp/setup", R"({"success":true,"otpauth_uri":"otpauth://totp/x"})");
  press("TOTP einrichten");
  EXPECT_TRUE(screen.shows("z. B. Google Authenticator"));
}

TEST_F(NetworkPages, AnAdministratorRotatesTheKeyAfterAQuestion) {
  configure("sync_encryption_key", "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=");
  open("sync_config");
  screen.click("Schlüssel jetzt rotieren");
  press("Abbrechen");
  EXPECT_EQ(text_of("sync_encryption_key_id"), "");
  screen.click("Schlüssel jetzt rotieren");
  press("Rotation durchführen");
  EXPECT_TRUE(
      screen.shows("Schlüsselrotation erfolgreich! Neue key_id: " + text_of("sync_encryption_key_id").substr(0, 8)));
  EXPECT_NE(text_of("sync_key_history_enc"), "");
}

TEST_F(NetworkPages, APayerIsSavedWithoutWaitingForTheBroadcastThatBringsItBack) {
  support::RendezvousServer rendezvous(screen.folder.path());
  open("payer");
  {
    const auto silence = rendezvous.hold_back();
    screen.click("Neuer Eintrag");
    screen.type("Name:", "Kasse Süd");
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows("Empfangene importieren") && screen.shows("Kasse Süd"));
  }
  screen.finish_work();
  database.exec("DELETE FROM payers");
  press("Empfangene importieren");
  EXPECT_TRUE(screen.shows("1 Kostenträger aus dem globalen Broadcast importiert."));
  screen.click("OK");

  unsetenv("SSL_CERT_FILE");
  press("Empfangene importieren");
  EXPECT_TRUE(screen.shows("Import nicht möglich – Sync-Server nicht erreichbar"));
  screen.click("Zu den P2P-Sync-Einstellungen");
  EXPECT_TRUE(screen.shows("Registrierte Kunden-E-Mail"));
}
