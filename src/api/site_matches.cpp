#include "api/site_matches.h"

#include <fmt/format.h>

#include "api/site_client.h"
#include "db/recent_ids.h"

namespace api::site_matches {
namespace {

Announcement announcement_of(const site_client::SiteMatch& match) {
  return {match.type == "biete" ? "Neuer Treffer: Angebot" : "Neuer Treffer: Gesuch",
          fmt::format("Kategorie {}\nWeg: {} km\nOrt: {}\nDetails in der Pinnwand.", match.category, match.km,
                      match.location)};
}

}  // namespace

base::Result<std::vector<Announcement>> poll() {
  return site_client::get_matches().map([](const std::vector<site_client::SiteMatch>& matches) {
    db::recent_ids::RecentIds seen("site_seen_matches", 100);
    std::vector<Announcement> announcements;
    for (const site_client::SiteMatch& match : matches)
      if (seen.add(match.match_id) && announcements.size() < 3) announcements.push_back(announcement_of(match));
    static_cast<void>(seen.store());  // better to hear of a match twice than never
    return announcements;
  });
}

}  // namespace api::site_matches
