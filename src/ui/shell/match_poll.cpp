#include "ui/shell/match_poll.h"

#include "api/site_client.h"
#include "api/site_matches.h"
#include "ui/kit/background.h"
#include "ui/shell/desktop_notice.h"

namespace ui::match_poll {

void start(Gtk::Window& window, Notify notify, std::chrono::milliseconds every) {
  using Announcements = std::vector<api::site_matches::Announcement>;
  // A website that is away is nobody's concern: the next round asks again.
  const auto announce = [notify](const base::Result<Announcements>& found) {
    for (const auto& [title, body] : found.value_or(Announcements()))
      notify(notice_id, desktop_notice::create(title, body));
  };
  const auto poll = [&window, announce] {
    if (!api::site_client::passkey().empty())
      background::run(
          window, [](const base::Progress& progress) { return api::site_matches::poll(progress); }, announce);
    return true;
  };
  Glib::signal_timeout().connect(sigc::track_object(poll, window), static_cast<unsigned>(every.count()));
}

}  // namespace ui::match_poll
