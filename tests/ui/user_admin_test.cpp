#include "ui/pages/user_admin.h"

#include <gtest/gtest.h>

#include "business/admin/auth.h"
#include "support/screen.h"
#include "ui/kit/windows.h"

using db::user_db::User;

namespace {

struct UserAdmin : testing::Test {
  UserAdmin() {
    log_in("admin");
    screen.open("user_admin");
  }

  std::vector<User> users() {
    return *db::with_store<db::user_db::UserDb>([](const auto& store) { return store.get_all_users(); });
  }
  User user(const std::string& name) {
    for (const User& found : users())
      if (found.username == name) return found;
    ADD_FAILURE() << "no user " << name;
    return {};
  }
  void log_in(const std::string& name) { state.set_current_user(user(name)); }

  support::Screen screen;
  const app_state::AppState& state = screen.state;
};

}  // namespace

TEST_F(UserAdmin, CreatesAnAccountAndKeepsTheFormWhenTheNameIsTaken) {
  screen.click("Neuen Benutzer anlegen");
  screen.type("Benutzername:", "gast");
  screen.type("Anzeigename:", " ");
  screen.click("Anlegen");
  EXPECT_TRUE(screen.shows("Benutzername und Anzeigename sind Pflichtfelder."));
  screen.type("Anzeigename:", "Groß & <b>Klein</b>");
  screen.click("Pflegekraft");
  screen.type("Passwort", " geheim ");
  screen.click("Anlegen");
  EXPECT_TRUE(screen.shows("Diesen Benutzernamen gibt es schon."));
  EXPECT_EQ(users().size(), 3u);
  screen.type("Benutzername:", "klein");
  screen.click("Anlegen");

  EXPECT_TRUE(screen.shows("Groß & <b>Klein</b> (klein)")) << "the list shows the new account at once";
  const User created = user("klein");
  EXPECT_TRUE(business::auth::verify_password(" geheim ", *created.password_hash, *created.password_salt));
  EXPECT_TRUE(created.is_active && !created.sync_enabled && !created.sync_token);
  ASSERT_EQ(created.roles.size(), 1u);
  EXPECT_EQ(created.roles[0].name, "pflegekraft");
}

TEST_F(UserAdmin, OnlyAnAdministratorMakesAdministrators) {
  ASSERT_TRUE(db::with_store<db::user_db::UserDb>(
      [&](auto& store) { return store.update_user(user("user"), "user", "Leitung", true, {2}, false); }));
  log_in("user");
  screen.click("Aktualisieren");
  EXPECT_FALSE(screen.shows("Bearbeiten"));
  screen.click("Neuen Benutzer anlegen");
  bool admin_offered = true;
  for (Gtk::CheckButton* check : screen.all<Gtk::CheckButton>())
    if (check->get_label() == "Administrator:in") admin_offered = check->is_sensitive();
  EXPECT_FALSE(admin_offered);
}

TEST_F(UserAdmin, EditsAnAccountAndShowsWhatIsStored) {
  screen.click("Bearbeiten", 2);  // gast
  const std::string before = *user("gast").sync_token;
  screen.click("Token generieren");
  screen.click("Cancel");
  EXPECT_EQ(user("gast").sync_token, before);
  screen.click("Token generieren");
  screen.click("OK");
  const std::string token = *user("gast").sync_token;
  EXPECT_NE(token, before);
  EXPECT_TRUE(screen.shows(token));
  screen.click("Token entfernen");
  EXPECT_FALSE(user("gast").sync_enabled);
  EXPECT_TRUE(screen.shows("Kein Sync-Token"));
  screen.type("Neues Passwort eingeben", "neu");
  screen.type("Anzeigename:", "Gäste");
  screen.click("Speichern");
  const User changed = user("gast");
  EXPECT_EQ(changed.display_name, "Gäste");
  EXPECT_TRUE(business::auth::verify_password("neu", *changed.password_hash, *changed.password_salt));
  EXPECT_TRUE(screen.shows("Gäste (gast)"));
}

TEST_F(UserAdmin, RefusesANameTwiceAndAnAccountThatSomebodyElseChanged) {
  screen.click("Bearbeiten", 2);  // gast
  screen.click("Token generieren");
  screen.click("OK");
  screen.type("Anzeigename:", " BENUTZER");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("Diesen Anzeigenamen hat schon ein anderes Konto."));
  screen.type("Anzeigename:", "GAST");  // its own
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("GAST (gast)"));
  screen.click("Bearbeiten", 2);
  screen.type("Anzeigename:", "Gäste");
  screen.folder.database().exec("UPDATE users SET is_active = 0 WHERE username = 'gast'");
  screen.click("Speichern");
  EXPECT_TRUE(screen.shows("inzwischen anderswo geändert"));
  EXPECT_FALSE(user("gast").is_active);
}

TEST_F(UserAdmin, KeepsWhatWasSwitchedWhenThePasswordIsRemoved) {
  screen.click("Bearbeiten", 2);  // gast
  screen.click("Sync erlaubt:");
  screen.click("Passwort entfernen (Login ohne Passwort)");
  screen.click("Cancel");
  EXPECT_FALSE(screen.shows("Passwort wurde entfernt"));
  screen.click("Passwort entfernen (Login ohne Passwort)");
  screen.click("OK");
  EXPECT_TRUE(screen.shows("Passwort wurde entfernt"));
  screen.click("Speichern");
  EXPECT_FALSE(user("gast").sync_enabled);
}

TEST_F(UserAdmin, TakesNoRoleAwayWhereTheRolesCannotBeRead) {
  screen.folder.database().exec("UPDATE roles SET description = x'00' WHERE name = 'leitung'");
  screen.click("Bearbeiten", 2);  // gast
  screen.type("Anzeigename:", "Gäste");
  screen.click("Speichern");
  EXPECT_EQ(user("gast").display_name, "Gäste");
  EXPECT_EQ(user("gast").roles.size(), 1u);
}

TEST_F(UserAdmin, PromisesNothingForAnAccountThatIsGone) {
  screen.click("Bearbeiten", 2);  // gast
  ASSERT_TRUE(db::with_store<db::user_db::UserDb>([&](auto& store) { return store.delete_user(user("gast").id); }));
  screen.click("Passwort entfernen (Login ohne Passwort)");
  screen.click("OK");
  EXPECT_FALSE(screen.shows("Passwort wurde entfernt"));
  EXPECT_TRUE(screen.shows("inzwischen gelöscht."));
}

TEST_F(UserAdmin, KeepsTheLastAdministrator) {
  for (const char* control : {"Aktiv:", "Administrator:in"}) {
    screen.click("Bearbeiten");
    screen.click(control);
    screen.click("Speichern");
    EXPECT_TRUE(screen.shows("Das ist das letzte aktive Konto mit Administratorrechten.")) << control;
    screen.click("Abbrechen");
  }
  EXPECT_TRUE(user("admin").is_active && business::auth::is_admin(user("admin")));
  screen.click("Bearbeiten", 2);  // gast
  screen.click("Administrator:in");
  screen.click("Speichern");
  screen.click("Bearbeiten");
  screen.click("Aktiv:");
  screen.click("Speichern");
  EXPECT_FALSE(user("admin").is_active);
}

TEST_F(UserAdmin, DeletesAfterAQuestion) {
  screen.click("Löschen");  // gast: the administrator's own cannot be pressed
  EXPECT_TRUE(screen.shows("Benutzer „Gast“ wirklich löschen?"));
  screen.click("Cancel");
  EXPECT_EQ(users().size(), 3u);
  screen.click("Löschen");
  screen.click("OK");
  EXPECT_EQ(users().size(), 2u);
  EXPECT_FALSE(screen.shows("(gast)"));
}
