#include "ui/shell/login/account_window.h"

#include "base/text.h"
#include "db/restore_stamp.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/layout.h"
#include "ui/kit/speech.h"
#include "ui/kit/windows.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"
#include "ui/look/theme.h"
#include "ui/shared/view_profiles.h"
#include "ui/shell/app_window.h"

using namespace ui::kit;
using models::user::User;

namespace ui::login {
namespace {

constexpr char stethoscope[] =
    R"(<g fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">)"
    R"(<path d="M6 3H4v6a5 5 0 0 0 10 0V3h-2M9 14v2a5 5 0 0 0 10 0v-3"/><circle cx="19" cy="11" r="2"/></g>)";

Gtk::ListBoxRow& add_row(Gtk::ListBox& list, int height, const Items& items) {
  Gtk::Box& content = row(items);
  content.set_margin_start(static_cast<int>(Gap::normal));
  content.set_margin_end(static_cast<int>(Gap::normal));
  content.set_can_target(false);  // a text that can be selected would swallow the row's click
  auto& added = *Gtk::make_managed<Gtk::ListBoxRow>();
  added.set_size_request(-1, height);
  added.set_child(content);
  list.append(added);
  return added;
}

}  // namespace

AccountWindow::AccountWindow(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state,
                             sigc::slot<void()> entered, const std::string& introduction,
                             const std::string& button_icon)
    : Gtk::ApplicationWindow(app), introduction_(introduction), state_(state), entered_(std::move(entered)) {
  for (User& user : db::with_store(&db::user_db::UserDb::get_all_users).value_or(std::vector<User>()))
    if (user.is_active) users_.push_back(std::move(user));
  build(button_icon);
  windows::close_on_escape(*this);
  signal_close_request().connect(
      [this] {
        stay_out();
        return false;
      },
      false);
}

void AccountWindow::build(const std::string& button_icon) {
  set_resizable(false);
  add_css_class("login-window");

  Gtk::Box& header = row({icons::icon(icons::svg(stethoscope), 30, icon_color),
                          text(rich("<span size='x-large' weight='bold'>KESTROWANDELIN</span>"))});

  keyboard::leave_by_tab(accounts_);
  speech::name(accounts_, "Benutzer");
  place_of_accounts_.set_policy(Gtk::PolicyType::NEVER, Gtk::PolicyType::AUTOMATIC);
  place_of_accounts_.set_min_content_height(200);
  place_of_accounts_.set_vexpand();
  place_of_accounts_.set_child(accounts_);

  Gtk::Box& status = row({status_image_, status_label_});
  status.set_size_request(-1, 34);  // two lines, so that nothing moves when a text needs them
  status_label_.set_natural_wrap_mode(Gtk::NaturalWrapMode::NONE);
  status_label_.set_max_width_chars(52);

  enter_button_.set_child(*icons::icon_label(button_icon, 16, icon_color, "Anmelden"));
  enter_button_.add_css_class("dark-btn");
  enter_button_.set_sensitive(false);

  column_.set_expand();
  append_to(column_, {centered(header), centered(introduction_), separator(), place_of_accounts_, centered(status),
                      centered(enter_button_)});

  profile_frame_.set_label("Startprofil");
  profile_frame_.get_label_widget()->set_margin_start(10);  // above the names of the profiles
  profile_frame_.set_child(*profile_.panel);
  Gtk::Box& content = row({column_, column({profile_frame_})}, Gap::wide);
  content.set_margin(static_cast<int>(Gap::wide));
  set_child(content);
}

void AccountWindow::add_account(const Row& shown) {
  Gtk::Box& texts = column({text(shown.name).one_line(), text(shown.below).one_line()}, Gap::none);
  texts.set_valign(Gtk::Align::CENTER);
  Gtk::ListBoxRow& added =
      add_row(accounts_, 48, {icons::icon(drawings::person, 22, shown.icon_color), wide(texts), shown.sign});
  // The keyboard begins at the first account. Left to itself, GTK would also select it, and so log it in.
  if (added.get_index() == 0) set_focus(added);
}

const User* AccountWindow::user_of(const Gtk::ListBoxRow* row) const {
  const auto place = row ? static_cast<std::size_t>(row->get_index()) : users_.size();
  return place < users_.size() ? &users_[place] : nullptr;
}

void AccountWindow::show_status(const std::string& icon, const Text& text) {
  login::show_status(status_image_, status_label_, icon, text);
}

void AccountWindow::allow_input(bool allowed) {
  if (!allowed) unset_focus();
  place_of_accounts_.set_sensitive(allowed);
  enter_button_.set_sensitive(allowed);
  profile_frame_.set_sensitive(allowed);
}

void AccountWindow::log_in_as(const User& user, unsigned milliseconds) {
  state_.set_current_user(user);
  if (*profile_.chosen) state_.set_startup_profile(**profile_.chosen);
  entering_ = Glib::signal_timeout().connect(sigc::mem_fun(*this, &AccountWindow::enter), milliseconds);
}

void AccountWindow::stay_out() {
  if (!entering_.connected()) return;
  entering_.disconnect();
  state_.clear_current_user();
  state_.take_startup_profile();
}

std::optional<User> AccountWindow::read_again(const User& shown, bool asks_for_password) {
  const auto stored = db::with_store(&db::user_db::UserDb::get_user_by_id, shown.id);
  // After a restore, the number may be somebody else's.
  if (stored && *stored && (**stored).is_active && (**stored).username == shown.username &&
      (asks_for_password || !(**stored).password_hash || (**stored).password_hash == shown.password_hash))
    return *stored;
  stay_out();
  if (stored) {
    const auto app = get_application();
    const auto state = state_;
    close();
    app_window::start_app(app, state);
  } else {
    allow_input(true);
    show_status(drawings::cross, colored("red", "Das Konto ist nicht lesbar: " + stored.error().text));
  }
  return std::nullopt;
}

bool AccountWindow::enter() {
  const auto user = read_again(*state_.get_current_user(), false);
  if (!user) return false;
  // What was restored behind this window, the main window is yet to read.
  db::restore_stamp::remember();
  state_.set_current_user(*user);
  entering_ = {};
  const auto entered = entered_;
  close();
  entered();
  return false;  // once
}

StartProfile create_start_profile_panel() {
  auto* panel = Gtk::make_managed<Gtk::ListBox>();
  panel->set_margin(4);
  keyboard::leave_by_tab(*panel);
  add_row(*panel, 32, {text("Standard").one_line()});
  for (const auto& profile : view_profiles::all())
    add_row(*panel, 32, {icons::icon(profile.icon, 16, profile.color), text(profile.label).one_line()});
  panel->select_row(*panel->get_row_at_index(0));

  const auto chosen = std::make_shared<std::optional<std::string>>();
  panel->signal_row_selected().connect([chosen](Gtk::ListBoxRow* row) {
    if (!row) return;
    const int place = row->get_index();
    *chosen = place == 0 ? std::nullopt : std::optional(view_profiles::all()[static_cast<std::size_t>(place - 1)].id);
  });
  return {panel, chosen};
}

void show_status(Gtk::Image& image, Label& label, const std::string& icon, const Text& text) {
  if (icon.empty())
    image.clear();
  else
    image.set(icons::icon_texture(icon, 16, theme::legible(icon_color)));
  label.set(text);
  speech::say(label, label.get_text());
}

Text small_print(const Text& text) { return small(colored("gray", text)); }

std::string role_names(const User& user) {
  std::vector<std::string> names;
  for (const auto& role : user.roles) names.push_back(role.display_name);
  return base::text::join(names, ", ");
}

}  // namespace ui::login
