#include "ui/login.h"

namespace ui::login {

void show_login(const Glib::RefPtr<Gtk::Application>&, const app_state::AppState&, sigc::slot<void()> entered) {
  entered();
}
void show_user_picker(const Glib::RefPtr<Gtk::Application>&, const app_state::AppState&, sigc::slot<void()> entered) {
  entered();
}

}  // namespace ui::login
