#pragma once

#include <memory>
#include <optional>
#include <string>

#include <gtkmm.h>

#include "app_state.h"
#include "ui/kit/layout.h"

// The windows in which a person says who they are, before the main window opens.
namespace ui::login {

// Both make the chosen user the current one, close themselves and then call back. Closed by hand, they end the program.
void show_login(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state,
                sigc::slot<void()> entered);
void show_user_picker(const Glib::RefPtr<Gtk::Application>& app, const app_state::AppState& state,
                      sigc::slot<void()> entered);

// The view profiles to begin with, and the id of the chosen one; none stands for "Standard".
struct StartProfile {
  Gtk::ListBox* panel;
  std::shared_ptr<std::optional<std::string>> chosen;
};
StartProfile create_start_profile_panel();

// Asks for the second factor where the operator's service demands one, and says whether the login may go on. A service
// that cannot be reached or cannot answer keeps nobody from their work.
void enforce_2fa_at_login(Gtk::Window& window, const models::user::User& user, Gtk::Image& status_image,
                          kit::Label& status_label, sigc::slot<void(bool)> decided);

}  // namespace ui::login
