#include "ui/pages/user_admin.h"

#include <sqlite3.h>

#include "base/text.h"
#include "business/admin/auth.h"
#include "db/remove_as_seen.h"
#include "db/user_db.h"
#include "ui/kit/kit.h"
#include "ui/kit/standing.h"
#include "ui/look/drawings.h"
#include "ui/shared/qr_code.h"

using namespace ui::kit;
using app_state::AppState;
using db::user_db::UserDb;
using UserRole = models::user::Role;  // GTK widgets have a Role of their own
using models::user::User;

namespace ui::user_admin {
namespace {

// For the buttons that write at once; forms and questions ask by themselves.
bool may_write() { return standing::allows(standing::Step::store); }

// What the forms for a new and for an existing account share.
class AccountForm : public FormWindow {
 protected:
  AccountForm(Gtk::Widget* owner, const std::string& title, const std::string& accept, windows::Size size = {})
      : FormWindow(owner, title, accept, size) {
    add_fields({{"Benutzername:", username_}, {"Anzeigename:", display_name_}});
  }

  Item roles(const AppState& state, const std::vector<UserRole>& given) {
    // Whoever is no administrator can make nobody one.
    const bool may_make_administrators = !state.get_current_user() || state.is_current_user_admin();
    Items checks = {text("Rollen:")};
    // Where the roles cannot be read, those of the account remain: storing the form must not take them away.
    for (const UserRole& role : with_store(&UserDb::get_all_roles).value_or(given)) {
      auto& check = make<Check>(role.display_name);
      check.set(std::ranges::find(given, role) != given.end());
      check.set_sensitive(role.name != "admin" || may_make_administrators);
      checks.push_back(check);
      roles_.emplace_back(role.id, &check);
    }
    return column(checks, Gap::none);
  }

  Item password(const std::string& caption, const std::string& placeholder) {
    password_.property_placeholder_text() = placeholder;
    return captioned_above(caption, password_.revealing());
  }

  // Its hash and salt, or nothing where none was typed.
  std::pair<std::optional<std::string>, std::optional<std::string>> typed_password() const {
    if (password_.typed().empty()) return {};
    const std::string salt = business::auth::generate_salt();
    return {business::auth::hash_password(password_.typed(), salt), salt};
  }

  std::vector<std::int64_t> chosen_roles() const {
    std::vector<std::int64_t> ids;
    for (const auto& [id, check] : roles_)
      if (check->value()) ids.push_back(id);
    return ids;
  }

  virtual Result<> store_account(UserDb& users) = 0;

  TextField username_{"maria.muster"}, display_name_{"Maria Muster"};
  SecretField password_;

 private:
  Result<> store() override {
    if (username_.trimmed().empty() || display_name_.trimmed().empty())
      return fail("Benutzername und Anzeigename sind Pflichtfelder.");
    const auto outcome = with_store<UserDb>([this](UserDb& users) { return store_account(users); });
    if (!outcome && outcome.error().code == SQLITE_CONSTRAINT_UNIQUE)
      return fail("Diesen Benutzernamen gibt es schon.");
    return outcome;
  }

  std::vector<std::pair<std::int64_t, Check*>> roles_;
};

class CreateForm : public AccountForm {
 public:
  CreateForm(Gtk::Widget* owner, const AppState& state) : AccountForm(owner, "Neuen Benutzer anlegen", "Anlegen") {
    add({roles(state, {}), separator(),
         password("Passwort (optional – leer lassen für Login ohne Passwort):", "Passwort")});
  }

 private:
  Result<> store_account(UserDb& users) override {
    const auto [hash, salt] = typed_password();
    return stored(users.create_user(username_.typed(), display_name_.typed(), hash, salt, chosen_roles(), false, {}));
  }
};

class EditForm : public AccountForm {
 public:
  EditForm(Gtk::Widget* owner, const AppState& state, const User& user, sigc::slot<void()> changed)
      : AccountForm(owner, "Benutzer bearbeiten – " + user.display_name, "Speichern", {560, 740}),
        user_(user),
        changed_(std::move(changed)) {
    username_.set(user.username);
    display_name_.set(user.display_name);
    active_.set(user.is_active);
    show_token();
    add({captioned("Aktiv:", active_), separator(), roles(state, user.roles), separator(),
         heading("P2P-Synchronisation"), captioned("Sync erlaubt:", sync_), token_,
         row({button("Token generieren", on(&EditForm::ask_to_generate_token)),
              button("Token entfernen", on(&EditForm::clear_token)), button("Kopieren", on(&EditForm::copy_token)),
              button("QR-Code", on(&EditForm::show_qr))}),
         separator(), password("Neues Passwort (leer lassen = nicht ändern):", "Neues Passwort eingeben"),
         button("Passwort entfernen (Login ohne Passwort)", on(&EditForm::ask_to_clear_password))});
  }

 private:
  void show_token() {
    sync_.set(user_.sync_enabled);
    token_.set(has_token() ? *user_.sync_token : "Kein Sync-Token (klicken Sie auf Token generieren)");
    token_.set_css_classes({has_token() ? "qr-token" : "dim-label"});
  }
  bool has_token() const { return !user_.sync_token.value_or("").empty(); }

  // Some buttons write at once, whatever becomes of the form. What they wrote counts as read, and nothing else.
  bool has_written(const Result<>& written, const char* success, auto... members) {
    const auto user = with_store(&UserDb::get_user_by_id, user_.id);
    if (status_.report(written, success, "Nicht gespeichert: ") && user && !*user)
      status_.failed(db::deleted_meanwhile);
    changed_();
    if (!written || !user || !*user) return false;
    ((user_.*members = (**user).*members), ...);
    return true;
  }

  void ask_to_generate_token() {
    // Another one may have been stored since the form was opened.
    const auto now = with_store(&UserDb::get_user_by_id, user_.id);
    if (!has_token() && now && (!*now || (**now).sync_token.value_or("").empty())) return generate_token();
    ask_to_delete(this, fmt::format("Gespeicherten Sync-Token von „{}“ ersetzen?", user_.display_name),
                  on(&EditForm::generate_token));
  }
  void generate_token() {
    if (may_write())
      write_token(with_store(&UserDb::set_sync_token, user_.id, business::auth::generate_user_sync_token()));
  }
  void clear_token() {
    if (may_write()) write_token(with_store(&UserDb::clear_sync_token, user_.id));
  }
  void write_token(const Result<>& written) {
    if (has_written(written, "", &User::sync_token, &User::sync_enabled)) show_token();
  }
  void ask_to_clear_password() {
    ask_to_delete(this, fmt::format("Passwort von „{}“ wirklich entfernen?", user_.display_name),
                  on(&EditForm::clear_password));
  }
  void clear_password() {
    has_written(with_store(&UserDb::clear_password, user_.id), "Passwort wurde entfernt", &User::password_hash,
                &User::password_salt);
  }
  void copy_token() {
    if (has_token()) get_clipboard()->set_text(*user_.sync_token);
  }
  void show_qr() {
    if (has_token()) qr_code::show_user_token_qr(*user_.sync_token, user_.display_name);
  }

  Result<> store_account(UserDb& users) override {
    const auto [hash, salt] = typed_password();
    return users.update_user(user_, username_.typed(), display_name_.typed(), active_.value(), chosen_roles(),
                             sync_.value(), hash, salt);
  }

  User user_;  // as it was read
  sigc::slot<void()> changed_;
  Switch active_, sync_;
  Label token_;
};

class UserAdminPage : public Page {
 public:
  explicit UserAdminPage(const AppState& state)
      : Page("Benutzerverwaltung", "Benutzer anlegen, bearbeiten, Rollen zuweisen und Passwörter verwalten."),
        state_(state) {
    add({row({new_button("Neuen Benutzer anlegen", on(&UserAdminPage::create)),
              button("Aktualisieren", on(&UserAdminPage::refill))}),
         users_});
  }

  void refill() override {
    users_.fill(with_store(&UserDb::get_all_users), "Keine Benutzer vorhanden.", "Benutzer nicht lesbar: ");
  }

 private:
  Item card(const User& user) {
    std::vector<std::string> roles;
    for (const UserRole& role : user.roles) roles.push_back(role.display_name);
    Gtk::Box& shown =
        row({icons::icon(drawings::person, 22, "#9aa0a8"),
             wide(column({text(rich("<b>{}</b> (<span color='gray'>{}</span>)", user.display_name, user.username)),
                          hint(small("Rollen: " + (roles.empty() ? "keine" : base::text::join(roles, ", "))))},
                         Gap::none)),
             with_tooltip(icons::icon(drawings::dot, 14, user.is_active ? "#2e7d32" : "#e01b24"),
                          user.is_active ? "aktiv" : "nicht aktiv"),
             with_tooltip(icons::icon(drawings::padlock(user.password_hash.has_value()), 16, "#9aa0a8"),
                          user.password_hash ? "mit Passwort" : "ohne Passwort")});
    if (!state_.is_current_user_admin()) return shown;
    Gtk::Button& removal = icon_button(drawings::waste_bin, "Löschen", on(&UserAdminPage::ask_to_remove, user));
    removal.set_sensitive(state_.get_current_user()->id != user.id);  // nobody deletes their own account
    append_to(shown, {icon_button(drawings::pencil, "Bearbeiten", on(&UserAdminPage::edit, user.id)), removal});
    return shown;
  }

  void create() { windows::open<CreateForm>(this, state_).signal_stored().connect(on(&UserAdminPage::refill)); }

  void edit(std::int64_t id) {
    const auto user = with_store(&UserDb::get_user_by_id, id);
    if (!user || !*user) {
      show_message(this, "Benutzer nicht gefunden", user ? "" : user.error().text);
      return refill();
    }
    windows::open<EditForm>(this, state_, **user, on(&UserAdminPage::refill))
        .signal_stored()
        .connect(on(&UserAdminPage::refill));
  }

  void ask_to_remove(const User& user) {
    ask_to_delete(this, fmt::format("Benutzer „{}“ wirklich löschen?", user.display_name),
                  on(&UserAdminPage::remove, user));
  }

  void remove(const User& user) {
    const auto removed = db::remove_as_seen(user, &UserDb::get_user_by_id, &UserDb::delete_user);
    if (!removed) show_not_deleted(this, removed.error());
    refill();
  }

  AppState state_;
  CardList<User> users_{on(&UserAdminPage::card)};
};

}  // namespace

Page* create_user_admin_page(const AppState& state) { return &make<UserAdminPage>(state); }

}  // namespace ui::user_admin
