#include "ui/shell/login/account_window.h"

#include <fmt/format.h>

#include "base/text.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "ui/kit/keyboard.h"
#include "ui/kit/layout.h"
#include "ui/kit/windows.h"
#include "ui/look/drawings.h"
#include "ui/look/icons.h"
#include "ui/look/theme.h"
#include "ui/shared/view_profiles.h"

using models::user::User;
using ui::kit::icon_color;

namespace ui::login {
namespace {

constexpr char stethoscope[] =
    R"(<g fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">)"
    R"(<path d="M6 3H4v6a5 5 0 0 0 10 0V3h-2M9 14v2a5 5 0 0 0 10 0v-3"/><circle cx="19" cy="11" r="2"/></g>)";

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

  auto& header = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 10);
  header.set_halign(Gtk::Align::CENTER);
  header.append(*icons::icon(icons::svg(stethoscope), 30, icon_color));
  header.append(*markup_label("<span size='x-large' weight='bold'>KESTROWANDELIN</span>"));
  introduction_.set_halign(Gtk::Align::CENTER);
  introduction_.set_wrap();
  auto& line = *Gtk::make_managed<Gtk::Separator>();
  line.set_margin_bottom(8);

  keyboard::leave_by_tab(accounts_);
  accounts_.set_margin_start(8);
  accounts_.set_margin_end(8);
  place_of_accounts_.set_policy(Gtk::PolicyType::NEVER, Gtk::PolicyType::AUTOMATIC);
  place_of_accounts_.set_min_content_height(200);
  place_of_accounts_.set_vexpand();
  place_of_accounts_.set_child(accounts_);

  auto& status = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
  status.set_halign(Gtk::Align::CENTER);
  status.set_size_request(-1, 34);  // two lines, so that nothing moves when a text needs them
  status_label_.set_wrap();
  status_label_.set_natural_wrap_mode(Gtk::NaturalWrapMode::NONE);
  status_label_.set_max_width_chars(52);
  status.append(status_image_);
  status.append(status_label_);

  enter_button_.set_child(*icons::icon_label(button_icon, 16, icon_color, "Anmelden"));
  enter_button_.set_halign(Gtk::Align::CENTER);
  enter_button_.add_css_class("dark-btn");
  enter_button_.set_sensitive(false);

  column_.set_expand();
  column_.append(header);
  column_.append(introduction_);
  column_.append(line);
  column_.append(place_of_accounts_);
  column_.append(status);
  column_.append(enter_button_);

  profile_frame_.set_label("Startprofil");
  profile_frame_.get_label_widget()->set_margin_start(10);  // above the names of the profiles
  profile_frame_.set_child(*profile_.panel);
  auto& right = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL);
  right.append(profile_frame_);
  auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 12);
  content.set_margin(16);
  content.append(column_);
  content.append(right);
  set_child(content);
}

void AccountWindow::add_account(const Row& shown) {
  auto& texts = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::VERTICAL);
  for (const std::string& markup : {shown.name, shown.below}) {
    Gtk::Label* label = markup_label(markup);
    label->set_halign(Gtk::Align::START);
    label->set_ellipsize(Pango::EllipsizeMode::END);
    texts.append(*label);
  }
  texts.set_valign(Gtk::Align::CENTER);
  Gtk::Image* picture = icons::icon(drawings::person, 22, shown.icon_color);
  picture->set_valign(Gtk::Align::CENTER);
  shown.sign.set_halign(Gtk::Align::END);
  shown.sign.set_valign(Gtk::Align::CENTER);
  shown.sign.set_hexpand();

  auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 8);
  content.set_margin_start(8);
  content.set_margin_end(8);
  content.set_margin_top(4);
  content.set_margin_bottom(4);
  content.append(*picture);
  content.append(texts);
  content.append(shown.sign);
  auto& row = *Gtk::make_managed<Gtk::ListBoxRow>();
  row.set_size_request(-1, 48);
  row.set_child(content);
  accounts_.append(row);
  // The keyboard begins at the first account. Left to itself, GTK would also select it, and so log it in.
  if (row.get_index() == 0) set_focus(row);
}

const User* AccountWindow::user_of(const Gtk::ListBoxRow* row) const {
  const auto place = row ? static_cast<std::size_t>(row->get_index()) : users_.size();
  return place < users_.size() ? &users_[place] : nullptr;
}

void AccountWindow::show_status(const std::string& icon, const std::string& color, const std::string& markup) {
  login::show_status(status_image_, status_label_, icon, color, markup);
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

bool AccountWindow::enter() {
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
  const auto add = [&](const std::string& label, Gtk::Widget* icon) {
    auto& content = *Gtk::make_managed<Gtk::Box>(Gtk::Orientation::HORIZONTAL, 6);
    content.set_margin_start(6);
    content.set_margin_end(6);
    if (icon) content.append(*icon);
    content.append(*Gtk::make_managed<Gtk::Label>(label));
    auto& row = *Gtk::make_managed<Gtk::ListBoxRow>();
    row.set_size_request(-1, 32);
    row.set_child(content);
    panel->append(row);
  };
  add("Standard", nullptr);
  for (const auto& profile : view_profiles::all()) add(profile.label, icons::icon(profile.icon, 16, profile.color));
  panel->select_row(*panel->get_row_at_index(0));

  const auto chosen = std::make_shared<std::optional<std::string>>();
  panel->signal_row_selected().connect([chosen](Gtk::ListBoxRow* row) {
    if (!row) return;
    const int place = row->get_index();
    *chosen = place == 0 ? std::nullopt : std::optional(view_profiles::all()[static_cast<std::size_t>(place - 1)].id);
  });
  return {panel, chosen};
}

void show_status(Gtk::Image& image, Gtk::Label& label, const std::string& icon, const std::string& color,
                 const std::string& markup) {
  if (icon.empty())
    image.clear();
  else
    image.set(icons::icon_texture(icon, 16, theme::legible(icon_color)));
  label.set_markup(fmt::format("<span color='{}'>{}</span>", theme::legible(color), markup));
}

std::string small_print(const std::string& markup) {
  return fmt::format("<span size='small' color='{}'>{}</span>", theme::legible("gray"), markup);
}

std::string role_names(const User& user) {
  std::vector<std::string> names;
  for (const auto& role : user.roles) names.push_back(role.display_name);
  return markup::escaped(base::text::join(names, ", "));
}

Gtk::Label* markup_label(const std::string& markup) {
  auto* label = Gtk::make_managed<Gtk::Label>();
  label->set_markup(markup);
  return label;
}

}  // namespace ui::login
