#include "ui/shell/validity.h"

#include <memory>

#include "business/admin/auth.h"
#include "db/restore_stamp.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "ui/kit/windows.h"

using app_state::AppState;
using business::auth::is_admin;
using models::user::User;

namespace ui::validity {
namespace {

void begin_anew(const sigc::slot<void()>& log_out) {
  const auto anew = log_out;  // it may belong to the window
  for (Gtk::Window* window : Gtk::Window::list_toplevels())
    if (window->get_visible()) window->close();
  anew();
}

// What was typed can still be copied first, since nothing can be stored any more.
void ask_to_begin_anew(const sigc::slot<void()>& log_out) {
  static std::weak_ptr<const void> asked;
  if (!asked.expired()) return;
  const auto open = std::make_shared<int>();  // as long as the question
  asked = open;
  windows::ask(nullptr,
               {.text = "Inzwischen wurde eine Datensicherung wiederhergestellt.",
                .detail = "Diese Fenster zeigen noch die Daten von vorher, und deshalb wird hier nichts mehr "
                          "gespeichert. Was Sie gerade eingegeben haben, können Sie noch kopieren, bevor Sie sich neu "
                          "anmelden.",
                .yes = "Neu anmelden",
                .no = "Zurück"},
               [open, log_out] { begin_anew(log_out); });
}

}  // namespace

bool check(const AppState& state, standing::Step step, const sigc::slot<void()>& log_out) {
  if (db::restore_stamp::is_outdated()) {
    ask_to_begin_anew(log_out);
    return false;
  }
  const std::optional<User> user = state.get_current_user();
  if (!user) return true;
  const auto stored = db::with_store(&db::user_db::UserDb::get_user_by_id, user->id);
  if (!stored) return true;
  const bool active = *stored && (*stored)->is_active;
  // On the management's pages, whoever is no administrator any more could still make one, or restore a backup.
  const bool demoted = active && is_admin(*user) && !is_admin(**stored) && state.shows_management();
  if (active && (step == standing::Step::store ? !demoted : (*stored)->roles == user->roles)) return true;
  const AppState kept = state;  // it may belong to the window
  begin_anew(log_out);
  windows::show_message(
      kept.get_app()->get_active_window(),
      active ? "Die Rollen Ihres Kontos wurden geändert." : "Ihr Konto wurde deaktiviert oder gelöscht.",
      step == standing::Step::store ? "Ihre letzte Eingabe wurde nicht gespeichert." : "Bitte melden Sie sich neu an.");
  return false;
}

}  // namespace ui::validity
