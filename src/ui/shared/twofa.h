#pragma once

#include <gtkmm.h>

#include "base/result.h"
#include "sync/twofa.h"

namespace ui::twofa {

// Asks the service for a challenge and the person for the code. `ended` hears success when the service accepted the
// code or the user needs none, and otherwise what went wrong; nothing is called once the parent was closed.
void prompt_2fa_dialog(Gtk::Window& parent, const syncing::twofa::TwoFaClient& client,
                       sigc::slot<void(const base::Result<>&)> ended);

}  // namespace ui::twofa
