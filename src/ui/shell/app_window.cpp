#include "ui/shell/app_window.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/environment.h"
#include "base/text.h"
#include "db/restore_stamp.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "ui/kit/windows.h"
#include "ui/shared/profile_chooser.h"
#include "ui/shell/login/login.h"
#include "ui/shell/match_poll.h"
#include "ui/shell/medication_check.h"
#include "ui/shell/pages.h"
#include "ui/shell/sidebar.h"
#include "ui/shell/validity.h"

using app_state::AppState;
using models::user::User;

namespace ui::app_window {
namespace {

// The user that `KX_AUTO_LOGIN` names, for installations where nobody has a password.
const User* automatic_user(const std::vector<User>& users) {
  const std::string name(base::text::trim(base::environment::readable("KX_AUTO_LOGIN").value_or("")));
  if (name.empty()) return nullptr;
  const auto named = std::find_if(users.begin(), users.end(), [&](const User& user) {
    return user.is_active && (user.username == name || user.display_name == name);
  });
  if (named == users.end()) {
    fmt::print(stderr, "[start_app] KX_AUTO_LOGIN='{}' ignoriert (Benutzer nicht gefunden)\n", name);
    return nullptr;
  }
  fmt::print(stderr, "[start_app] KX_AUTO_LOGIN='{}' -> direkt ins Hauptfenster\n", name);
  return &*named;
}

// Shows the menu entries of the view profile that was chosen at login, if one was.
void apply_startup_profile(const AppState& state) {
  const auto chosen = state.take_startup_profile();
  for (const view_profiles::ViewProfile& profile : view_profiles::all())
    if (profile.id == chosen) profile_chooser::apply_sidebar_profile(profile, state);
}

}  // namespace

void start_app(const Glib::RefPtr<Gtk::Application>& app, const AppState& state) {
  db::restore_stamp::remember();
  const auto stored = db::with_store(&db::user_db::UserDb::get_all_users);
  if (!stored) {
    // Nobody can tell whether there are passwords, so nobody is let in.
    fmt::print(stderr, "[start_app] Benutzer nicht lesbar: {}\n", stored.error().text);
    windows::show_message(nullptr, "Die Benutzerkonten konnten nicht gelesen werden.", stored.error().text);
    return;
  }
  const std::vector<User>& users = *stored;
  const auto active = std::count_if(users.begin(), users.end(), [](const User& user) { return user.is_active; });
  const bool guarded =
      std::any_of(users.begin(), users.end(), [](const User& user) { return user.password_hash.has_value(); });
  fmt::print(stderr, "[start_app] Benutzer gesamt: {}, aktiv: {}, Passwort gesetzt: {}\n", users.size(), active,
             guarded);
  for (const User& user : users)
    fmt::print(stderr, "  - {} ({}), aktiv: {}, pw: {}\n", user.username, user.display_name, user.is_active,
               user.password_hash.has_value());

  const auto enter = [app, state] { build_ui(app, state); };
  if (active == 0) {
    fmt::print(stderr, "[start_app] Keine aktiven Benutzer -> direkt ins Hauptfenster\n");
    enter();
  } else if (guarded) {
    fmt::print(stderr, "[start_app] Passwort-Schutz aktiv -> Login-Dialog\n");
    login::show_login(app, state, enter);
  } else if (const User* user = automatic_user(users)) {
    state.set_current_user(*user);
    enter();
  } else {
    fmt::print(stderr, "[start_app] -> Benutzer-Auswahl (kein Auto-Login!)\n");
    login::show_user_picker(app, state, enter);
  }
}

void build_ui(const Glib::RefPtr<Gtk::Application>& app, const AppState& state) {
  auto* window = new Gtk::ApplicationWindow(app);
  window->set_title("Kestrowandelin - Abrechnung für häusliche Pflege");
  window->set_default_size(3840, 800);
  window->set_size_request(480, 480);
  window->set_icon_name("org.kestrowandelin.Kestrowandelin");
  window->add_css_class("main-window");
  window->maximize();
  state.set_window(*window);

  Gtk::Stack& stack = pages::create_stack(state);
  stack.set_transition_type(Gtk::StackTransitionType::SLIDE_LEFT_RIGHT);
  const auto log_out = [app, state, window] {
    state.clear_current_user();
    window->close();
    start_app(app, state);
  };
  standing::set_rule([state, log_out](standing::Step step) { return validity::check(state, step, log_out); });
  window->signal_hide().connect([] { standing::set_rule({}); });
  // A page's button learns it from the database.
  db::restore_stamp::when_refused(
      [] { Glib::signal_idle().connect_once([] { standing::allows(standing::Step::store); }); });
  Gtk::Widget& sidebar = sidebar::create_sidebar(state, log_out);
  // The same, but for an account that stays logged in; nobody has the id 0. It asks for no password, and GTK offers the
  // window's own actions to every program on the desktop.
  const auto session = Gio::SimpleActionGroup::create();
  session->add_action_with_parameter(
      "begin-anew", Glib::Variant<gint64>::variant_type(), [=](const Glib::VariantBase& account) {
        const auto id = Glib::VariantBase::cast_dynamic<Glib::Variant<gint64>>(account).get();
        const auto user = db::with_store(&db::user_db::UserDb::get_user_by_id, id).value_or(std::nullopt);
        if (!user) return log_out();
        window->close();
        state.set_current_user(*user);
        build_ui(app, state);
      });
  window->insert_action_group("session", session);

  auto& scrolled = *Gtk::make_managed<Gtk::ScrolledWindow>();
  scrolled.set_min_content_width(600);
  scrolled.set_expand();
  scrolled.set_child(stack);
  auto& content = *Gtk::make_managed<Gtk::Box>();
  content.append(sidebar);
  content.append(scrolled);
  window->set_child(content);
  state.refresh_current_page();

  // A notice on the desktop tells what stands on a page, so it is for those who may open that page.
  if (state.may_open("medication")) medication_check::start(*window);
  if (state.may_open("site_config")) {
    match_poll::start(*window,
                      [app](const auto& id, const auto& notification) { app->send_notification(id, notification); });
    window->signal_hide().connect([app] { app->withdraw_notification(match_poll::notice_id); });
  }

  fmt::print(stderr, "[gui] window constructed: title='{}' pages=41 — main window ready\n", window->get_title().raw());
  windows::present(window);
  apply_startup_profile(state);
}

}  // namespace ui::app_window
