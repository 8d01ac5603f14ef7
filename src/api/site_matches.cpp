#include "api/site_matches.h"

#include <mutex>

#include <fmt/format.h>

#include "api/site_client.h"
#include "base/text.h"
#include "db/recent_ids.h"

namespace api::site_matches {
namespace {

Announcement announcement_of(const site_client::SiteMatch& match) {
  return {match.type == "biete" ? "Neuer Treffer: Angebot" : "Neuer Treffer: Gesuch",
          fmt::format("Kategorie {}\nWeg: {} km\nOrt: {}\nDetails in der Pinnwand.",
                      base::text::first(match.category, 100), match.km, base::text::first(match.location, 100))};
}

}  // namespace

base::Result<std::vector<Announcement>> poll(const base::Progress& progress) {
  return site_client::get_matches().map([&](const std::vector<site_client::SiteMatch>& matches) {
    static std::mutex one_at_a_time;  // each poll must find the list as the one before left it
    const std::lock_guard lock(one_at_a_time);
    db::recent_ids::RecentIds seen("site_seen_matches", 100);
    std::vector<Announcement> announcements;
    for (const site_client::SiteMatch& match : matches)
      if (seen.add(match.match_id) && announcements.size() < 3) announcements.push_back(announcement_of(match));
    // Better to hear of a match twice than never: nothing is noted when nobody is left to announce it.
    if (!progress.stopped()) static_cast<void>(seen.store());
    return announcements;
  });
}

}  // namespace api::site_matches
