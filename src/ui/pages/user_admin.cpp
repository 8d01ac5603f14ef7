#include "ui/pages/user_admin.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include "base/text.h"
#include "business/auth.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"
#include "ui/shared/qr_code.h"
#include "ui/look/theme.h"
#include "ui/kit/labels.h"
#include "ui/kit/windows.h"

using app_state::AppState;
using db::user_db::UserDb;
using UserRole = models::user::Role;  // GTK widgets have a Role of their own
using models::user::User;

namespace ui::user_admin {
namespace {

const std::string dot = icons::svg(R"(<circle cx="12" cy="12" r="9" fill="currentColor"/>)");
const std::string pencil = icons::svg(R"(<path d="M4 20l1-4L16.5 4.5a2 2 0 0 1 3 3L8 19z" fill="currentColor"/>)"
                                      R"(<path d="M14.5 6.5l3 3" stroke="#fff" stroke-width="1.4"/>)");
const std::string waste_bin =
    icons::svg(R"(<path d="M5 7h14l-1 13a2 2 0 0 1-2 2H8a2 2 0 0 1-2-2z" fill="currentColor"/>)"
               R"(<path d="M4 7h16" stroke="currentColor" stroke-width="2" stroke-linecap="round"/>)"
               R"(<rect x="9" y="4" width="6" height="3" rx="1" fill="currentColor"/>)"
               R"(<path d="M10 11v6M14 11v6" stroke="#fff" stroke-width="1.6" stroke-linecap="round"/>)");

// What the database says, for a person who typed a name.
base::Error readable(base::Error error) {
  if (error.code == SQLITE_CONSTRAINT_UNIQUE) error.text = "Diesen Benutzernamen gibt es schon.";
  return error;
}

template <class Value>
base::Result<Value> readable(base::Result<Value> outcome) {
  return std::move(outcome).map_error([](base::Error error) { return readable(std::move(error)); });
}

// What the forms for a new and for an existing account share.
class AccountForm : public windows::FormWindow {
 protected:
  AccountForm(const AppState& state, const std::string& title, const std::string& accept)
      : FormWindow(state.get_window(), title, accept), state_(state) {
    add_field("Benutzername:", username_);
    add_field("Anzeigename:", display_name_);
    username_.set_placeholder_text("maria.muster");
    display_name_.set_placeholder_text("Maria Muster");
  }

  void add_separator() {
    auto& line = *Gtk::make_managed<Gtk::Separator>();
    line.set_margin_top(4);
    fields().append(line);
  }

  Gtk::Label& add_caption(const std::string& text) {
    auto& label = *Gtk::make_managed<Gtk::Label>(text);
    label.set_halign(Gtk::Align::START);
    fields().append(label);
    return label;
  }

  void add_switch(const std::string& caption, Gtk::Switch& control, bool on) {
    auto& row = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    auto& label = *Gtk::make_managed<Gtk::Label>(caption);
    label.set_mnemonic_widget(control);
    control.set_active(on);
    control.set_valign(Gtk::Align::CENTER);
    row.append(label);
    row.append(control);
    fields().append(row);
  }

  void add_roles(const std::vector<UserRole>& given) {
    add_caption("Rollen:");
    // Whoever is no administrator can make nobody one.
    const bool may_make_administrators = !state_.get_current_user() || state_.is_current_user_admin();
    // Where the roles cannot be read, those of the account remain: storing the form must not take them away.
    for (const UserRole& role :
         state_.with_user_db([](const UserDb& users) { return users.get_all_roles(); }).value_or(given)) {
      auto& check = *Gtk::make_managed<Gtk::CheckButton>(role.display_name);
      check.set_halign(Gtk::Align::START);
      check.set_active(std::find(given.begin(), given.end(), role) != given.end());
      check.set_sensitive(role.name != "admin" || may_make_administrators);
      fields().append(check);
      roles_.emplace_back(role.id, &check);
    }
  }

  void add_password(const std::string& caption, const std::string& placeholder) {
    add_field(caption, password_);
    password_.property_placeholder_text() = placeholder;
    password_.set_show_peek_icon();
  }

  base::Result<> check_names() const {
    if (username_.get_text().empty() || display_name_.get_text().empty())
      return base::fail("Benutzername und Anzeigename sind Pflichtfelder.");
    return {};
  }

  std::vector<std::int64_t> chosen_roles() const {
    std::vector<std::int64_t> ids;
    for (const auto& [id, check] : roles_)
      if (check->get_active()) ids.push_back(id);
    return ids;
  }

  AppState state_;
  Gtk::Entry username_, display_name_;
  Gtk::PasswordEntry password_;

 private:
  std::vector<std::pair<std::int64_t, Gtk::CheckButton*>> roles_;
};

class CreateForm : public AccountForm {
 public:
  explicit CreateForm(const AppState& state) : AccountForm(state, "Neuen Benutzer anlegen", "Anlegen") {
    set_default_size(400, -1);
    add_roles({});
    add_separator();
    add_password("Passwort (optional – leer lassen für Login ohne Passwort):", "Passwort");
  }

 private:
  base::Result<> store() override {
    if (auto named = check_names(); !named) return named;
    std::optional<std::string> hash, salt;
    if (const std::string password = password_.get_text(); !password.empty()) {
      salt = business::auth::generate_salt();
      hash = business::auth::hash_password(password, *salt);
    }
    return readable(state_.with_user_db([&](UserDb& users) {
             return users.create_user(username_.get_text(), display_name_.get_text(), hash, salt, chosen_roles(), false,
                                      {});
           }))
        .map([](std::int64_t) {});
  }
};

constexpr char deleted_meanwhile[] = "Dieser Benutzer wurde inzwischen gelöscht.";

class EditForm : public AccountForm {
 public:
  EditForm(const AppState& state, const User& user, sigc::slot<void()> changed)
      : AccountForm(state, "Benutzer bearbeiten – " + user.display_name, "Speichern"),
        id_(user.id),
        changed_(std::move(changed)) {
    set_default_size(420, -1);
    username_.set_text(user.username);
    display_name_.set_text(user.display_name);
    add_switch("Aktiv:", active_, user.is_active);
    add_separator();
    add_roles(user.roles);
    add_separator();
    add_caption("").set_markup("<span weight='bold' size='small'>P2P-Synchronisation</span>");
    add_switch("Sync erlaubt:", sync_, user.sync_enabled);
    add_token(user);
    add_separator();
    add_password("Neues Passwort (leer lassen = nicht ändern):", "Neues Passwort eingeben");
    add_button(fields(), "Passwort entfernen (Login ohne Passwort)", &EditForm::clear_password);
    fields().append(notice_);
    notice_.set_wrap();
    notice_.set_visible(false);
  }

 private:
  void add_button(Gtk::Box& place, const std::string& text, void (EditForm::*action)()) {
    auto& button = *Gtk::make_managed<Gtk::Button>(text);
    button.set_halign(Gtk::Align::START);
    button.signal_clicked().connect(sigc::mem_fun(*this, action));
    place.append(button);
  }

  void add_token(const User& user) {
    token_label_.set_halign(Gtk::Align::START);
    token_label_.set_margin_start(8);
    token_label_.set_wrap();
    token_label_.set_wrap_mode(Pango::WrapMode::WORD_CHAR);
    fields().append(token_label_);
    utils::mache_kopierbar(token_label_);
    show_token(user);
    auto& buttons = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    buttons.set_margin_start(8);
    add_button(buttons, "Token generieren", &EditForm::generate_token);
    add_button(buttons, "Token entfernen", &EditForm::clear_token);
    add_button(buttons, "Kopieren", &EditForm::copy_token);
    add_button(buttons, "QR-Code", &EditForm::show_qr);
    fields().append(buttons);
  }

  void show_token(const User& user) {
    name_ = user.display_name;
    token_ = user.sync_token.value_or("");
    sync_.set_active(user.sync_enabled);
    if (token_.empty()) {
      token_label_.set_text("Kein Sync-Token (klicken Sie auf Token generieren)");
      token_label_.remove_css_class("qr-token");
    } else {
      token_label_.set_text(token_);
      token_label_.add_css_class("qr-token");
    }
  }

  void notify(const std::string& text) {
    notice_.set_text(text);
    notice_.set_visible();
  }

  // Writes at once, whatever becomes of the form, and shows what is stored afterwards.
  bool write(const std::function<base::Result<>(UserDb&)>& change) {
    const auto written = state_.with_user_db(change);
    const auto user = state_.with_user_db([&](const UserDb& users) { return users.get_user_by_id(id_); });
    const bool gone = user && !*user;
    if (!written)
      notify("Nicht gespeichert: " + written.error().text);
    else if (gone)
      notify(deleted_meanwhile);
    if (user && *user) show_token(**user);
    changed_();
    return written && !gone;
  }

  void generate_token() {
    write([&](UserDb& users) { return users.set_sync_token(id_, business::auth::generate_user_sync_token()); });
  }
  void clear_token() {
    write([&](UserDb& users) { return users.clear_sync_token(id_); });
  }
  void clear_password() {
    if (write([&](UserDb& users) { return users.clear_password(id_); })) notify("Passwort wurde entfernt");
  }
  void copy_token() {
    if (!token_.empty()) get_clipboard()->set_text(token_);
  }
  void show_qr() {
    if (!token_.empty()) qr_code::show_user_token_qr(token_, name_);
  }

  base::Result<> store() override {
    if (auto named = check_names(); !named) return named;
    return readable(state_.with_user_db([&](UserDb& users) -> base::Result<> {
      const auto known = users.get_user_by_id(id_);
      if (!known) return tl::unexpected(known.error());
      if (!*known) return base::fail(deleted_meanwhile);
      auto updated = users.update_user(id_, username_.get_text(), display_name_.get_text(), active_.get_active(),
                                       chosen_roles(), sync_.get_active());
      const std::string password = password_.get_text();
      if (!updated || password.empty()) return updated;
      const std::string salt = business::auth::generate_salt();
      return users.set_password(id_, business::auth::hash_password(password, salt), salt);
    }));
  }

  std::int64_t id_;
  sigc::slot<void()> changed_;
  std::string name_, token_;  // as stored
  Gtk::Switch active_, sync_;
  Gtk::Label token_label_, notice_;
};

class UserAdminPage : public Gtk::Box {
 public:
  explicit UserAdminPage(const AppState& state) : Gtk::Box(Gtk::Orientation::VERTICAL, 8), state_(state) {
    set_margin(16);
    auto& title = *utils::page_title("Benutzerverwaltung");
    auto& description =
        *Gtk::make_managed<Gtk::Label>("Benutzer anlegen, bearbeiten, Rollen zuweisen und Passwörter verwalten.");
    description.set_halign(Gtk::Align::CENTER);
    description.set_wrap();
    description.set_max_width_chars(80);
    auto& line = *Gtk::make_managed<Gtk::Separator>();
    line.set_margin_top(8);
    line.set_margin_bottom(8);
    auto& create = *Gtk::make_managed<Gtk::Button>("Neuen Benutzer anlegen");
    create.set_halign(Gtk::Align::START);
    create.signal_clicked().connect([this] { windows::open<CreateForm>(state_).signal_stored().connect(refill()); });
    list_.set_margin_top(8);
    list_.set_selection_mode(Gtk::SelectionMode::NONE);
    auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
    scrolled.set_vexpand();
    scrolled.set_child(list_);
    auto& refresh = *Gtk::make_managed<Gtk::Button>("Aktualisieren");
    refresh.set_halign(Gtk::Align::START);
    refresh.signal_clicked().connect(refill());
    for (Gtk::Widget* widget :
         std::initializer_list<Gtk::Widget*>{&title, &description, &line, &create, &scrolled, &refresh})
      append(*widget);
    fill();
    state_.when_shown("user_admin", refill());
  }

 private:
  sigc::slot<void()> refill() { return sigc::mem_fun(*this, &UserAdminPage::fill); }

  void fill() {
    utils::clear_children(list_);
    const auto users = state_.with_user_db([](const UserDb& store) { return store.get_all_users(); });
    if (!users) {
      list_.append(*Gtk::make_managed<Gtk::Label>("Benutzer nicht lesbar: " + users.error().text));
      return;
    }
    for (const User& user : *users) list_.append(*row_of(user));
  }

  Gtk::Widget* row_of(const User& user) {
    auto* content = Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
    content->set_margin(4);
    content->set_margin_start(8);
    content->set_margin_end(8);
    content->set_size_request(-1, 48);
    std::vector<std::string> roles;
    for (const UserRole& role : user.roles) roles.push_back(role.display_name);
    auto& texts = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL);
    texts.set_hexpand();
    texts.set_valign(Gtk::Align::CENTER);
    const std::string gray = theme::legible("gray");
    for (const std::string& markup :
         {fmt::format("<b>{}</b> (<span color='{}'>{}</span>)", utils::escape_markup(user.display_name), gray,
                      utils::escape_markup(user.username)),
          fmt::format("<span size='small' color='{}'>Rollen: {}</span>", gray,
                      roles.empty() ? "keine" : utils::escape_markup(base::text::join(roles, ", ")))}) {
      auto& label = *Gtk::make_managed<Gtk::Label>();
      label.set_markup(markup);
      label.set_halign(Gtk::Align::START);
      label.set_ellipsize(Pango::EllipsizeMode::END);
      texts.append(label);
    }
    const auto add_icon = [&](const std::string& shape, int size, const char* color, const char* tooltip) {
      Gtk::Image* icon = icons::icon(shape, size, color);
      icon->set_tooltip_text(tooltip);
      content->append(*icon);
    };
    add_icon(drawings::person, 22, "#9aa0a8", "");
    content->append(texts);
    add_icon(dot, 14, user.is_active ? "#2e7d32" : "#e01b24", user.is_active ? "aktiv" : "nicht aktiv");
    add_icon(drawings::padlock(user.password_hash.has_value()), 16, "#9aa0a8",
             user.password_hash ? "mit Passwort" : "ohne Passwort");

    if (!state_.is_current_user_admin()) return content;
    content->append(*action(pencil, "Bearbeiten", [this, id = user.id] { edit(id); }));
    // Nobody deletes their own account. In its row, a gap keeps the other icons in their columns.
    Gtk::Widget& last = state_.get_current_user()->id == user.id
                            ? *Gtk::make_managed<Gtk::Box>()
                            : *action(waste_bin, "Löschen", [this, user] { ask_to_delete(user); });
    last_column_->add_widget(last);
    content->append(last);
    return content;
  }

  static Gtk::Widget* action(const std::string& shape, const char* name, sigc::slot<void()> work) {
    Gtk::Button* button = icons::icon_button(shape, 16, "#9aa0a8", name);
    button->set_valign(Gtk::Align::CENTER);
    button->signal_clicked().connect(std::move(work));
    return button;
  }

  void edit(std::int64_t id) {
    const auto user = state_.with_user_db([&](const UserDb& users) { return users.get_user_by_id(id); });
    if (user && *user) {
      windows::open<EditForm>(state_, **user, refill()).signal_stored().connect(refill());
    } else {
      windows::show_message(state_.get_window(), "Benutzer nicht gefunden", user ? "" : user.error().text);
      fill();
    }
  }

  void ask_to_delete(const User& user) {
    windows::ask_to_delete(state_.get_window(), fmt::format("Benutzer „{}“ wirklich löschen?", user.display_name),
                           sigc::bind(sigc::mem_fun(*this, &UserAdminPage::remove), user.id));
  }

  void remove(std::int64_t id) {
    const auto removed = state_.with_user_db([&](UserDb& users) { return users.delete_user(id); });
    if (!removed) windows::show_not_deleted(state_.get_window(), removed.error());
    fill();
  }

  AppState state_;
  Gtk::ListBox list_;
  Glib::RefPtr<Gtk::SizeGroup> last_column_ = Gtk::SizeGroup::create(Gtk::SizeGroup::Mode::HORIZONTAL);
};

}  // namespace

Gtk::Widget* create_user_admin_page(const AppState& state) { return Gtk::make_managed<UserAdminPage>(state); }

}  // namespace ui::user_admin
