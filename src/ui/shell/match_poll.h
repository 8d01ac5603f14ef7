#pragma once

#include <chrono>

#include <gtkmm.h>

namespace ui::match_poll {

// Of the notice that stands for all matches.
inline constexpr char notice_id[] = "site-match";

using Notify = sigc::slot<void(const Glib::ustring& id, const Glib::RefPtr<Gio::Notification>&)>;

// Asks the member website for new matches, again and again, for as long as the window lives and a passkey is stored.
void start(Gtk::Window& window, Notify notify, std::chrono::milliseconds every = std::chrono::seconds(300));

}  // namespace ui::match_poll
