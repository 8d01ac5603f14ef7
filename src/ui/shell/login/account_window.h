#pragma once

#include <string>
#include <vector>

#include <gtkmm.h>

#include "app_state.h"
#include "ui/shell/login/login.h"

namespace ui::login {

// What a login says: an icon, or an empty text for none, and a text.
void show_status(Gtk::Image& image, kit::Label& label, const std::string& icon, const kit::Text& text);

// What both windows have: the accounts that may be used, the start profile, and the way into the main window.
class AccountWindow : public Gtk::ApplicationWindow {
 protected:
  struct Row {
    std::string icon_color;
    kit::Text name, below;
    Gtk::Widget& sign;  // at the end
  };

  AccountWindow(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state, sigc::slot<void()> entered,
                const std::string& introduction, const std::string& button_icon);

  void add_account(const Row& shown);
  const models::user::User* user_of(const Gtk::ListBoxRow* row) const;
  void show_status(const std::string& icon, const kit::Text& text);
  virtual void allow_input(bool allowed);

  // The account as it is stored now, which may be long after this window opened. Where it may not be used any more, or
  // has got a password that nobody asks for here, the window that a start would show takes this one's place.
  std::optional<models::user::User> read_again(const models::user::User& shown, bool asks_for_password);

  // The user is the current one from now on; a moment later this window makes room for the main window.
  void log_in_as(const models::user::User& user, unsigned milliseconds);
  // Takes back a login that has not come to its end.
  void stay_out();

  std::vector<models::user::User> users_;
  Gtk::Box& column_ = kit::column({});
  kit::Label introduction_;
  Gtk::ScrolledWindow place_of_accounts_;
  Gtk::ListBox accounts_;
  Gtk::Image status_image_;
  kit::Label status_label_;
  Gtk::Button enter_button_;

 private:
  void build(const std::string& button_icon);
  bool enter();

  app_state::AppState state_;
  sigc::slot<void()> entered_;
  sigc::connection entering_;
  StartProfile profile_ = create_start_profile_panel();
  Gtk::Frame profile_frame_;
};

// A remark beside or below something else.
kit::Text small_print(const kit::Text& text);
std::string role_names(const models::user::User& user);

}  // namespace ui::login
