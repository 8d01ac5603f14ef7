#include <array>
#include <optional>

#include <fmt/format.h>

#include "base/log.h"
#include "business/admin/auth.h"
#include "service_addresses.h"
#include "ui/kit/background.h"
#include "ui/kit/exceptions.h"
#include "ui/kit/fields.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/windows.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"
#include "ui/shared/twofa.h"
#include "ui/shell/login/account_window.h"

using namespace ui::kit;
using app_state::AppState;
using models::user::User;
using syncing::twofa::TwoFaClient;

namespace ui::login {
namespace {

const std::string key_icon = icons::svg(
    R"(<g fill="none" stroke="currentColor" stroke-width="2.4" stroke-linecap="round"><circle cx="7.5" cy="12" r="4"/>)"
    R"(<path d="M11.5 12H21v4M17 12v3"/></g>)");
const std::string warning_icon =
    icons::svg(R"(<path d="M12 2.5 23 21.5H1z" fill="#ffca28" stroke="#ffca28" stroke-linejoin="round"/>)"
               R"(<path d="M12 9v6.5M12 18.2v.3" stroke="#212121" stroke-width="2.4" stroke-linecap="round"/>)");

class LoginWindow : public AccountWindow {
 public:
  LoginWindow(const Glib::RefPtr<Gtk::Application>& app, const AppState& state, sigc::slot<void()> entered);

 private:
  void select(Gtk::ListBoxRow* row);
  void greet_without_password();
  void ask_for_password();
  void ask_again();
  void follow_typing();
  bool follow_arrows(guint key);
  bool password_fits() const;
  void log_in();
  void finish_login(bool admitted);
  void allow_input(bool allowed) override;

  std::optional<User> selected_;
  SecretField password_{"Passwort (falls vorhanden)"};
  sigc::connection typed_;
};

LoginWindow::LoginWindow(const Glib::RefPtr<Gtk::Application>& app, const AppState& state, sigc::slot<void()> entered)
    : AccountWindow(app, state, std::move(entered), "Wählen Sie einen Benutzer aus, um sich anzumelden.",
                    drawings::padlock(false)) {
  set_title("Kestrowandelin – Anmeldung");
  set_default_size(680, 520);
  constexpr std::array colors = {"#4fc3f7", "#81c784", "#ffb74d", "#f06292",
                                 "#ba68c8", "#aed581", "#4dd0e1", "#e57373"};
  for (const User& user : users_)
    add_account({.icon_color = colors[static_cast<std::size_t>(user.id & 7)],
                 .name = user.display_name,
                 .below = small_print(role_names(user)),
                 .sign = *icons::icon(drawings::padlock(user.password_hash.has_value()), 16, "#9aa0a8")});

  password_.set_visible(false);
  column_.insert_child_after(password_, place_of_accounts_);
  show_status("", colored("gray", "Wählen Sie einen Benutzer"));

  accounts_.signal_row_selected().connect(sigc::mem_fun(*this, &LoginWindow::select));
  accounts_.signal_row_activated().connect([this](Gtk::ListBoxRow*) { password_.grab_focus(); });
  // The second press of a double click activates nothing, and takes the keyboard back to the list.
  const auto presses = Gtk::GestureClick::create();
  presses->set_propagation_phase(Gtk::PropagationPhase::CAPTURE);
  presses->signal_released().connect([this](int count, double, double) {
    const auto go_on = [this] { password_.grab_focus(); };
    if (count > 1) Glib::signal_idle().connect_once(sigc::track_object(go_on, password_), Glib::PRIORITY_HIGH);
  });
  accounts_.add_controller(presses);
  typed_ = password_.signal_changed().connect(sigc::mem_fun(*this, &LoginWindow::follow_typing));
  keyboard::intercept(password_, sigc::mem_fun(*this, &LoginWindow::follow_arrows));
  // Enter; gtkmm has no name for this signal yet.
  const auto on_enter = +[](LoginWindow* window) { exceptions::watch_over([window] { window->log_in(); }); };
  g_signal_connect_swapped(password_.gobj(), "activate", G_CALLBACK(on_enter), this);
  enter_button_.signal_clicked().connect(sigc::mem_fun(*this, &LoginWindow::log_in));
}

void LoginWindow::select(Gtk::ListBoxRow* row) {
  const User* user = user_of(row);
  // GTK selects the selected row again whenever the keyboard comes back to the list.
  if (!user || (selected_ && selected_->id == user->id)) return;
  stay_out();
  selected_ = *user;
  password_.set_visible(user->password_hash.has_value());
  if (user->password_hash) {
    ask_again();
    ask_for_password();
  } else {
    greet_without_password();
  }
}

void LoginWindow::greet_without_password() {
  const bool administrator = business::auth::is_admin(*selected_);
  enter_button_.set_sensitive();
  show_status(
      warning_icon,
      colored("orange",
              bold("Kein Passwort:") + " " + selected_->display_name +
                  (administrator ? " ist Administrator ohne Passwort – setzen Sie ein Passwort nach dem Anmelden!"
                                 : " hat kein Passwort gesetzt")));
  log_in_as(*selected_, administrator ? 2200 : 1200);
}

void LoginWindow::ask_for_password() {
  show_status(drawings::padlock(true), colored("orange", "Passwort erforderlich"));
}

// An empty entry to type in, whatever the window says at the moment.
void LoginWindow::ask_again() {
  typed_.block();
  password_.set("");
  typed_.unblock();
  password_.grab_focus();
  enter_button_.set_sensitive(!selected_->password_hash);
}

void LoginWindow::follow_typing() {
  const bool empty = password_.typed().empty();
  enter_button_.set_sensitive(!empty);
  constexpr char typed[] = "Passwort eingegeben – Anmelden klicken";
  if (empty)
    ask_for_password();
  else if (status_label_.get_text() != typed)  // a screen reader would say it again at each letter
    show_status("", colored("blue", typed));
}

// The arrow keys go on through the accounts, although the entry has taken the keyboard.
bool LoginWindow::follow_arrows(guint key) {
  const int step = key == GDK_KEY_Down ? 1 : key == GDK_KEY_Up ? -1 : 0;
  const Gtk::ListBoxRow* current = accounts_.get_selected_row();
  if (step == 0 || !current) return false;
  if (Gtk::ListBoxRow* next = accounts_.get_row_at_index(current->get_index() + step)) {
    next->grab_focus();
    accounts_.select_row(*next);
  }
  return true;
}

bool LoginWindow::password_fits() const {
  const std::string typed = password_.typed();
  // A hash without its salt fits no password: such an account stays closed until it gets a new one.
  return !typed.empty() && selected_->password_salt &&
         business::auth::verify_password(typed, *selected_->password_hash, *selected_->password_salt);
}

void LoginWindow::log_in() {
  if (!selected_) return;
  stay_out();
  const auto account = read_again(*selected_, password_.get_visible());
  if (!account) return;
  selected_ = account;
  if (selected_->password_hash && !password_fits()) {
    show_status(drawings::cross, colored("red", "Falsches Passwort!"));
    ask_again();
    return;
  }
  allow_input(false);
  enforce_2fa_at_login(*this, *selected_, status_image_, status_label_,
                       sigc::mem_fun(*this, &LoginWindow::finish_login));
}

void LoginWindow::finish_login(bool admitted) {
  if (!admitted) {
    allow_input(true);
    ask_again();
    return;
  }
  show_status(drawings::tick, colored("green", rich("Willkommen, <b>{}</b>!", selected_->display_name)));
  log_in_as(*selected_, 400);
}

void LoginWindow::allow_input(bool allowed) {
  AccountWindow::allow_input(allowed);
  password_.set_sensitive(allowed);
}

// What the service says about the user's second factor; nothing where the login goes on without one.
std::optional<std::string> demanded_factor(const TwoFaClient& client) {
  const auto go_on = [](const char* reason) {
    base::log::warning(fmt::format("[2FA] {} – Login ohne 2FA fortgesetzt", reason));
    return std::nullopt;
  };
  const auto healthy = client.check_health();
  if (!healthy) return go_on("Health-Check fehlgeschlagen");
  if (!*healthy) return go_on("Server nicht erreichbar");
  const auto factor = client.is_2fa_required_and_ready();
  if (!factor) return go_on("Status nicht ermittelbar");
  return factor->first ? std::optional(factor->second) : std::nullopt;
}

}  // namespace

void show_login(const Glib::RefPtr<Gtk::Application>& app, const AppState& state, sigc::slot<void()> entered) {
  windows::open<LoginWindow>(app, state, std::move(entered));
}

void enforce_2fa_at_login(Gtk::Window& window, const User& user, Gtk::Image& status_image, Label& status_label,
                          sigc::slot<void(bool)> decided) {
  if (user.sync_token.value_or("").empty()) return decided(true);
  const TwoFaClient client(service_addresses::twofa(), user.username);
  const auto show = [&status_image, &status_label](const std::string& icon, const Text& text) {
    show_status(status_image, status_label, icon, text);
  };
  const auto finish = [show, decided](const base::Result<>& outcome) {
    if (!outcome) show(drawings::cross, colored("red", "2FA nicht bestanden – Anmeldung abgebrochen"));
    decided(outcome.has_value());
  };
  // The service may take its time; the person sees that something happens.
  show("", colored("blue", "Anmeldung wird geprüft …"));
  background::run(
      window, [client]() -> base::Result<std::optional<std::string>> { return demanded_factor(client); },
      [&window, client, show, finish, decided](const base::Result<std::optional<std::string>>& factor) {
        if (!factor || !*factor) return decided(true);
        show(key_icon, colored("blue", fmt::format("{} – Code erforderlich", **factor)));
        twofa::prompt_2fa_dialog(window, client, sigc::track_object(finish, window));
      });
}

}  // namespace ui::login
