#include "ui/shell/login/login.h"

#include <thread>

#include <gtest/gtest.h>

#include "base/log.h"
#include "business/admin/auth.h"
#include "db/restore_stamp.h"
#include "support/hand.h"
#include "support/http_server.h"
#include "support/screen.h"
#include "ui/shell/app_window.h"

using namespace std::chrono_literals;
using Texts = std::vector<std::string>;

namespace {

constexpr char name[] = "Groß & <b>Klein</b>";

struct Login : testing::Test {
  Login() { setenv("KX_TWOFA_URL", service.url().c_str(), 1); }

  void add_user(const std::string& username, const std::string& display_name, bool password,
                std::optional<std::string> token = {}) {
    const auto hash = password ? std::optional(business::auth::hash_password("Geheim 1", "abcd")) : std::nullopt;
    const auto salt = password ? std::optional<std::string>("abcd") : std::nullopt;
    ASSERT_TRUE(db::with_store<db::user_db::UserDb>(
        [&](auto& users) { return users.create_user(username, display_name, hash, salt, {1}, false, token); }));
  }
  void open(decltype(ui::login::show_login)& show = ui::login::show_login) {
    show(screen.app, screen.state, [this] { ++entered; });
    screen.settle();
  }
  void enter_password(const std::string& password) {
    screen.type("Passwort (falls vorhanden)", password);
    // As Enter does, which asks nobody whether the button may be pressed.
    g_signal_emit_by_name(screen.all<Gtk::PasswordEntry>().at(0)->gobj(), "activate");
    screen.settle();
  }
  // For the last words of a window, which may be gone before anybody looks.
  bool says_on_click(const std::string& button, const std::string& text) {
    const auto said = std::make_shared<bool>(false);
    for (Gtk::Label* label : screen.all<Gtk::Label>())
      label->property_label().signal_changed().connect(
          [said, label, text] { *said = *said || label->get_text().raw().find(text) != std::string::npos; });
    screen.click(button);
    return screen.until([&] { return *said; });
  }
  std::string current_user() const {
    const auto user = screen.state.get_current_user();
    return user ? user->username : "";
  }
  bool enters(std::chrono::milliseconds at_most = 5s) {
    return screen.until([this] { return entered > 0; }, at_most);
  }

  support::HttpServer service;
  support::Screen screen;
  int entered = 0;
};

}  // namespace

TEST_F(Login, ThePickerLetsInWhomeverItShows) {
  add_user("eva", name, false);
  screen.folder.database().exec("UPDATE users SET is_active = 0 WHERE username = 'gast'");
  db::restore_stamp::remember();
  open(ui::login::show_user_picker);
  std::thread([] { base::take(db::restore_stamp::leave()); }).join();  // while nobody was here
  EXPECT_TRUE(screen.shows("Bitte wählen Sie einen Benutzer"));
  EXPECT_FALSE(screen.shows("(gast)"));
  screen.click("Pflegekraft");  // the start profile
  EXPECT_TRUE(
      says_on_click(std::string(name) + "  (eva)", std::string(name) + " ausgewaehlt - klicken Sie auf Anmelden"));
  EXPECT_TRUE(enters());
  EXPECT_EQ(current_user(), "eva");
  EXPECT_EQ(screen.state.take_startup_profile(), "nurse");
  EXPECT_FALSE(db::restore_stamp::is_outdated());
  EXPECT_TRUE(screen.windows().empty());
}

TEST_F(Login, OnlyThePasswordOpens) {
  add_user("eva", name, true);
  add_user("saltless", "Ohne Salz", true);
  screen.folder.database().exec("UPDATE users SET password_salt = NULL WHERE username = 'saltless'");
  open();
  screen.click("Ohne Salz");
  enter_password("Geheim 1");
  EXPECT_TRUE(screen.shows("Falsches Passwort!"));
  screen.click(name);
  EXPECT_TRUE(screen.shows("Passwort erforderlich"));
  for (const char* wrong : {"", "geheim 1", "Geheim 1 "}) {
    enter_password(wrong);
    EXPECT_TRUE(screen.shows("Falsches Passwort!"));
    EXPECT_EQ(screen.typed("Passwort (falls vorhanden)"), "");
  }
  EXPECT_EQ(current_user(), "");
  support::Hand hand;
  hand.double_click("Ohne Salz");
  hand.type("abc");
  EXPECT_EQ(screen.typed("Passwort (falls vorhanden)"), "***") << "also after a double click on the name";
  screen.click(name);
  screen.type("Passwort (falls vorhanden)", "Geheim 1");
  EXPECT_EQ(screen.typed("Passwort (falls vorhanden)"), "********") << "which is also what a screen reader learns";
  EXPECT_TRUE(screen.shows("Passwort eingegeben – Anmelden klicken"));
  EXPECT_TRUE(says_on_click("Anmelden", "Willkommen, " + std::string(name) + "!"));
  EXPECT_TRUE(enters());
  EXPECT_EQ(current_user(), "eva");
  EXPECT_EQ(service.requests(), Texts());
}

TEST_F(Login, AnAccountWithoutPasswordOpensByItselfUnlessAnotherIsChosen) {
  add_user("eva", name, true);
  open();
  screen.click("Buchhaltung");
  screen.click("Gast");
  EXPECT_EQ(current_user(), "gast");
  screen.click("Standard");
  screen.click(name);
  EXPECT_EQ(current_user(), "");
  EXPECT_EQ(screen.state.take_startup_profile(), std::nullopt);
  screen.click("Gast");
  EXPECT_TRUE(screen.shows("Kein Passwort: Gast hat kein Passwort gesetzt"));
  const auto chosen = std::chrono::steady_clock::now();
  screen.click("Benutzer");
  EXPECT_TRUE(enters());
  EXPECT_GE(std::chrono::steady_clock::now() - chosen, 1200ms) << "time to choose somebody else";
  EXPECT_EQ(current_user(), "user");
  EXPECT_TRUE(screen.windows().empty());

  entered = 0;
  open();
  screen.click("Gast");
  screen.windows().at(0)->close();
  EXPECT_FALSE(enters(1500ms));
  EXPECT_EQ(current_user(), "");
}

TEST_F(Login, AnAccountMustStillBeAsItWasShown) {
  constexpr char login[] = "Kestrowandelin – Anmeldung", picker[] = "Kestrowandelin – Benutzer auswählen";
  struct Case {
    const char *change, *next;
  };
  for (const auto& [change, next] : {Case{"UPDATE users SET username = 'eva' WHERE username = 'gast'", picker},
                                     Case{"UPDATE users SET is_active = 0 WHERE username = 'gast'", picker},
                                     Case{"UPDATE users SET password_hash = 'x' WHERE username = 'gast'", login},
                                     Case{"DELETE FROM users WHERE username = 'gast'", picker}}) {
    SCOPED_TRACE(change);
    open(ui::login::show_user_picker);
    auto database = screen.folder.database();
    database.exec(change);
    screen.click("Gast  (gast)");
    EXPECT_TRUE(screen.until([&] { return !screen.shows("(gast)"); }));
    EXPECT_EQ(screen.windows().at(0)->get_title(), next);
    EXPECT_EQ(current_user() + std::to_string(entered), "0");
    for (Gtk::Window* window : screen.windows()) window->close();
    screen.settle();
    database.exec("UPDATE users SET is_active = 1, password_hash = NULL, username = replace(username, 'eva', 'gast')");
  }

  add_user("eva", name, true);
  open();
  const std::string salt = "efgh", hash = business::auth::hash_password("Neu 1", salt);
  db::execute(*db::open_connection(data_dir::db_path()).value(),
              "UPDATE users SET password_hash = ?1, password_salt = ?2, display_name = 'Eva' WHERE username = 'eva'",
              hash, salt);
  screen.click(name);
  enter_password("Geheim 1");
  EXPECT_TRUE(screen.shows("Falsches Passwort!"));
  enter_password("Neu 1");
  EXPECT_TRUE(enters());
  EXPECT_EQ(screen.state.get_current_user()->display_name, "Eva");
}

TEST_F(Login, ASecondFactorCountsOnlyWhenTheServiceDemandsIt) {
  add_user("eva", name, true, "usr-secret");
  const std::string user = R"({"success":true,"username":"eva","primary_channel":"sms","enabled_channels":[],)"
                           R"("channels_configured":["sms"],"twofa_enabled":)";
  const std::string sent = R"({"success":true,"message":"Code an <b>0151</b>","challenge_token":"t-secret",)"
                           R"("totp_required":false})";
  const std::string app = R"({"success":true,"message":"","totp_required":true})";
  struct Case {
    std::string health, status, challenge;
    const char *code, *button;
    int verified;
    bool enters;
    std::string log;
  };
  const char* on = " – Login ohne 2FA fortgesetzt";
  const Case cases[] = {
      {"", "", "", "", "", 0, true, "[2FA] Health-Check fehlgeschlagen" + std::string(on)},
      {R"({"status":"busy"})", "", "", "", "", 0, true, "[2FA] Server nicht erreichbar" + std::string(on)},
      {R"({"status":"ok"})", "{}", "", "", "", 0, true, "[2FA] Status nicht ermittelbar" + std::string(on)},
      {R"({"status":"ok"})", user + "false}", "", "", "", 0, true, ""},
      {R"({"status":"ok"})", user + "true}", "{}", "", "", 0, false, ""},
      {R"({"status":"ok"})", user + "true}", sent, "135790", "Abbrechen", 200, false, ""},
      {R"({"status":"ok"})", user + "true}", sent, "13579", "Bestätigen", 200, false, ""},
      {R"({"status":"ok"})", user + "true}", sent, "135790", "Bestätigen", 401, false, ""},
      {R"({"status":"ok"})", user + "true}", app, "135790", "Bestätigen", 401, false, ""},
      {R"({"status":"ok"})", user + "true}", app, "135790", "Bestätigen", 200, true, ""},
      {R"({"status":"ok"})", user + "true}", sent, "135790", "Bestätigen", 200, true, ""},
  };
  std::mutex guard;
  std::string all, warnings;
  base::log::send_to([&](base::log::Level level, const std::string& text) {
    const std::lock_guard lock(guard);
    all += text;
    if (level == base::log::Level::warning && text.starts_with("[2FA]")) warnings += text;
  });
  testing::internal::CaptureStderr();
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.health + expected.status + expected.challenge + expected.code + expected.button);
    service.answer("GET /api/v1/health", expected.health);
    service.answer("GET /api/v1/users/eva", expected.status);
    service.answer("POST /api/v1/challenge", expected.challenge);
    service.answer("POST /api/v1/verify", "", expected.verified);
    entered = 0;
    warnings.clear();
    screen.state.clear_current_user();
    open();
    screen.click(name);
    enter_password("Geheim 1");
    if (*expected.button) {
      EXPECT_TRUE(screen.until([&] { return screen.windows().size() == 2; }));
      EXPECT_TRUE(screen.shows(expected.challenge == sent ? "Code an <b>0151</b>\n\nBitte gib" : "Authenticator-App"));
      screen.type("000000", expected.code);
      screen.click(expected.button);
    }
    if (expected.enters) {
      EXPECT_TRUE(enters());
      EXPECT_EQ(current_user(), "eva");
    } else {
      EXPECT_TRUE(screen.until([&] { return screen.shows("2FA nicht bestanden – Anmeldung abgebrochen"); }));
      EXPECT_EQ(screen.typed("Passwort (falls vorhanden)"), "");
      EXPECT_EQ(current_user(), "");
      screen.windows().at(0)->close();
    }
    EXPECT_EQ(warnings, expected.log);
  }
  base::log::send_to({});
  all += testing::internal::GetCapturedStderr();
  for (const char* secret : {"Geheim", "13579", "secret"}) EXPECT_EQ(all.find(secret), std::string::npos) << all;
}

TEST_F(Login, TheWindowLivesWhileTheServiceThinks) {
  add_user("eva", name, true, "usr-1");
  open();
  screen.click(name);
  {
    const auto silence = service.hold_back();
    enter_password("Geheim 1");
    EXPECT_TRUE(screen.shows("Anmeldung wird geprüft …"));
    EXPECT_FALSE(screen.all<Gtk::PasswordEntry>().at(0)->is_sensitive());
    screen.windows().at(0)->close();
  }
  EXPECT_TRUE(screen.until([this] { return service.requests().size() == 1; }));
  EXPECT_FALSE(enters(600ms));
  EXPECT_EQ(current_user(), "");
}

TEST_F(Login, HowAUserBegins) {
  constexpr char login[] = "Kestrowandelin – Anmeldung", picker[] = "Kestrowandelin – Benutzer auswählen",
                 main[] = "Kestrowandelin - Abrechnung für häusliche Pflege";
  struct Case {
    const char *change, *automatic, *title, *user;
  };
  const Case cases[] = {
      {"UPDATE users SET is_active = 1", "", picker, ""},
      {"UPDATE users SET is_active = 1", "  Gast ", main, "gast"},
      {"UPDATE users SET is_active = username <> 'gast'", "gast", picker, ""},
      {"UPDATE users SET password_hash = 'x' WHERE username = 'gast'", "admin", login, ""},
      {"UPDATE users SET is_active = 0", "", main, ""},
      // Who cannot tell whether there are passwords lets nobody in.
      {"UPDATE users SET is_active = 'ja'", "admin", "", ""},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.change);
    screen.folder.database().exec(expected.change);
    setenv("KX_AUTO_LOGIN", expected.automatic, 1);
    screen.state.clear_current_user();
    ui::app_window::start_app(screen.app, screen.state);
    ASSERT_EQ(screen.windows().size(), 1);
    EXPECT_EQ(screen.windows()[0]->get_title(), expected.title);
    EXPECT_EQ(current_user(), expected.user);
    EXPECT_EQ(screen.shows("Die Benutzerkonten konnten nicht gelesen werden."), !*expected.title);
    screen.windows()[0]->close();
    screen.settle();
  }
}
