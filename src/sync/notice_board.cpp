#include "sync/notice_board.h"

#include <mutex>
#include <set>

#include <fmt/format.h>

#include "base/dates.h"
#include "base/log.h"
#include "base/text.h"
#include "db/pinnwand_db.h"
#include "db/with_store.h"

namespace syncing::notice_board {
namespace {

using base::Result;
using base::take;
using db::pinnwand_db::PinnwandDb;
using pinnwand_api::ServerPost;

std::string stamp(date::sys_time<std::chrono::milliseconds> time) {
  return date::format(std::locale::classic(), "%FT%TZ", time);
}

// The unsent entries that no other run holds, for as long as this one lasts.
class Batch {
 public:
  explicit Batch(const PinnwandDb& store) {
    // Read under the lock: a run that ends meanwhile has noted its entries as sent before it lets go of them.
    const std::lock_guard lock(guard_);
    for (PinnwandEntry& entry : take(store.load_unsent()))
      if (held_.insert(entry.id).second) entries_.push_back(std::move(entry));
  }
  ~Batch() {
    const std::lock_guard lock(guard_);
    for (const PinnwandEntry& entry : entries_) held_.erase(entry.id);
  }
  Batch(const Batch&) = delete;
  Batch& operator=(const Batch&) = delete;

  const std::vector<PinnwandEntry>& entries() const { return entries_; }

 private:
  static inline std::mutex guard_;
  static inline std::set<std::string> held_;
  std::vector<PinnwandEntry> entries_;
};

pinnwand_api::NewPost post_of(const PinnwandEntry& entry, const std::string& token, std::string_view answer) {
  return {.title = entry.title,
          .body = entry.description,
          .category = entry.category,
          .type = entry.type,
          .location = entry.location,
          .contact = entry.contact_email,
          .contact_name = entry.contact_name,
          .contact_phone = entry.contact_phone,
          .contact_website = entry.contact_website,
          .captcha_token = token,
          .captcha_answer = std::string(answer)};
}

}  // namespace

Result<> write_entry(PinnwandEntry entry) {
  if (entry.title.empty() || entry.location.empty() || entry.contact_name.empty())
    return base::fail("Bitte fülle alle Pflichtfelder aus (Titel, Ort, Name).");
  const base::dates::Instant now = base::dates::now_utc();
  entry.id = fmt::format("pinn-{}", now.time_since_epoch().count());
  entry.created_at = stamp(date::floor<std::chrono::milliseconds>(now));
  return db::with_store(&PinnwandDb::save_listing, entry);
}

PinnwandEntry server_post_to_entry(const ServerPost& post) {
  const auto created = base::dates::from_unix(post.created);
  return {.id = post.id,
          .type = post.type == "suche" ? "suche" : "biete",
          .category = post.category,
          .title = post.title,
          .description = post.body,
          .location = post.location,
          .contact_name = post.contact_name,
          .contact_email = post.contact,
          .contact_phone = post.contact_phone,
          .contact_website = post.contact_website,
          .created_at = created ? stamp(*created) : base::dates::format(base::dates::now_utc(), "+00:00"),
          .server_id = post.id};
}

Result<std::size_t> load_from_server() {
  return db::attempt([] {
    const std::vector<ServerPost> posts = take(pinnwand_api::fetch_approved());
    std::vector<PinnwandEntry> entries;
    // A post without an id would pass for an unsent one of ours, and be published in our name.
    for (const ServerPost& post : posts)
      if (!post.id.empty()) entries.push_back(server_post_to_entry(post));
    take(db::with_store(&PinnwandDb::save_fetched, entries));
    return entries.size();
  });
}

Result<std::vector<ServerPost>> fetch_pending() {
  auto posts = pinnwand_api::fetch_all();
  if (posts) std::erase_if(*posts, [](const ServerPost& post) { return post.status != "pending"; });
  return posts;
}

Result<Published> publish_unsent(const pinnwand_api::CaptchaChallenge& challenge, const std::string& answer,
                                 const base::Progress& progress) {
  return db::attempt([&] {
    PinnwandDb store = take(PinnwandDb::open());
    const Batch batch(store);
    Published published;
    for (const PinnwandEntry& entry : batch.entries()) {
      if (progress.stopped()) break;
      // Noted at once, and even without an id from the server: what is not noted is sent again by the next run.
      const Result<bool> noted =
          pinnwand_api::publish(post_of(entry, challenge.token, base::text::trim(answer)))
              .and_then([&](const std::string& id) { return store.set_server_id(entry.id, id.empty() ? "?" : id); });
      if (noted) {
        if (*noted) ++published.stored;
        continue;
      }
      base::log::warning("[Pinnwand/API] Veröffentlichen fehlgeschlagen: " + noted.error().text);
      if (published.failed++ == 0) published.first_failure = noted.error().text;
    }
    return published;
  });
}

}  // namespace syncing::notice_board
