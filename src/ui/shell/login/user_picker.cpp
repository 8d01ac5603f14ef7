#include "ui/kit/windows.h"
#include "ui/look/drawings.h"
#include "ui/shell/login/account_window.h"

using namespace ui::kit;
using app_state::AppState;
using models::user::User;

namespace ui::login {
namespace {

class UserPicker : public AccountWindow {
 public:
  UserPicker(const Glib::RefPtr<Gtk::Application>& app, const AppState& state, sigc::slot<void()> entered);

 private:
  void select(Gtk::ListBoxRow* row);
  void log_in(Gtk::ListBoxRow* row);
};

UserPicker::UserPicker(const Glib::RefPtr<Gtk::Application>& app, const AppState& state, sigc::slot<void()> entered)
    : AccountWindow(app, state, std::move(entered), "Wählen Sie einen Benutzer aus und klicken Sie auf „Anmelden“.",
                    drawings::person) {
  set_title("Kestrowandelin – Benutzer auswählen");
  set_default_size(640, 480);
  for (const User& user : users_)
    add_account({.icon_color = "#9aa0a8",
                 .name = rich("<b>{}</b>  {}", user.display_name, small_print("(" + user.username + ")")),
                 .below = small_print("Rolle: " + role_names(user)),
                 .sign = text(tag("cyan", rich("<big>→</big>")))});

  Label& hint = text(small_print(
      "Sie können später in der Benutzerverwaltung (Admin) Passwörter einrichten, um die Anwendung zu schützen."));
  hint.set_max_width_chars(60);
  column_.insert_child_after(centered(hint), introduction_);

  select(nullptr);
  accounts_.signal_row_selected().connect(sigc::mem_fun(*this, &UserPicker::select));
  accounts_.signal_row_activated().connect(sigc::mem_fun(*this, &UserPicker::log_in));
  enter_button_.signal_clicked().connect([this] { log_in(accounts_.get_selected_row()); });
}

void UserPicker::select(Gtk::ListBoxRow* row) {
  const User* user = user_of(row);
  enter_button_.set_sensitive(user != nullptr);
  if (user)
    show_status(drawings::tick,
                colored("green", rich("<b>{}</b> ausgewaehlt - klicken Sie auf Anmelden", user->display_name)));
  else
    show_status("", colored("gray", "Bitte wählen Sie einen Benutzer"));
}

void UserPicker::log_in(Gtk::ListBoxRow* row) {
  const User* user = user_of(row);
  if (!user) return;
  allow_input(false);
  log_in_as(*user, 200);
}

}  // namespace

void show_user_picker(const Glib::RefPtr<Gtk::Application>& app, const AppState& state, sigc::slot<void()> entered) {
  windows::open<UserPicker>(app, state, std::move(entered));
}

}  // namespace ui::login
