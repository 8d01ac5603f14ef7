#include "sync/sync_settings.h"

#include <algorithm>
#include <functional>

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "db/config_db.h"
#include "db/with_store.h"
#include "service_addresses.h"
#include "sync/twofa.h"

namespace syncing::sync_settings {
namespace {

using base::fail;
using base::Result;
using base::take;
using base::text::join;
using base::text::listed;
using db::config_db::ConfigDb;
using models::user::User;
using Texts = std::vector<std::string>;

constexpr char authorized_key[] = "sync_authorized_tokens";

Result<> change_authorized(const std::function<void(Texts&)>& change) {
  return db::attempt([&] {
    ConfigDb store = take(ConfigDb::open());
    db::Transaction wholly = store.transaction();
    Texts tokens = listed(take(store.get(authorized_key)).value_or(""));
    change(tokens);
    take(store.set(authorized_key, join(tokens, ",")));
    wholly.commit();
  });
}

Texts obstacles(const User& user, const char* inactive, const char* switched_off, const char* no_token) {
  Texts found;
  if (!user.is_active) found.push_back(inactive);
  if (!user.sync_enabled) found.push_back(switched_off);
  if (!user.sync_token) found.push_back(no_token);
  return found;
}

}  // namespace

std::string with_new_group_token(const std::string& typed) {
  using base::crypto::random_hex;
  const std::string_view before = base::text::trim(typed);
  return fmt::format("{}{}pflege-{}-{}-{}", before, before.empty() ? "" : "\n", random_hex(2), random_hex(2),
                     random_hex(2));
}

Texts authorized_tokens() { return listed(db::config_db::text_of(authorized_key)); }

Result<> authorize(const std::string& typed) {
  return change_authorized([&](Texts& tokens) {
    for (const std::string& token : listed(typed, '\n'))
      if (std::ranges::find(tokens, token) == tokens.end()) tokens.push_back(token);
  });
}

Result<> revoke(const std::string& token) {
  return change_authorized([&](Texts& tokens) { std::erase(tokens, token); });
}

std::string why_not_permitted(const User& user) {
  return join(obstacles(user, "Benutzer ist deaktiviert", "Sync ist für diesen Benutzer deaktiviert",
                        "Kein Sync-Token zugewiesen"),
              "; ");
}

Result<std::string> prepare_start(const std::optional<User>& user, const std::string& typed_groups) {
  if (!user) return fail("Kein Benutzer angemeldet! Bitte melden Sie sich an.");
  if (const Texts found = obstacles(*user, "deaktiviert", "Sync deaktiviert", "kein Token"); !found.empty())
    return fail("Keine Sync-Berechtigung: " + join(found, ", "));
  const Texts groups = listed(typed_groups, '\n');
  if (groups.empty()) return fail("Bitte geben Sie mindestens einen Gruppen-Token ein.");
  return db::with_store(&ConfigDb::set, group_tokens_key, join(groups, "\n")).map([&] {
    return fmt::format("Sync-Dienst läuft (Gruppe: {}, Benutzer: {})",
                       groups.size() == 1 ? base::text::first(groups[0], 8) : fmt::format("{} Gruppen", groups.size()),
                       user->username);
  });
}

bool needs_second_factor(const User& user) {
  if (user.sync_token.value_or("").empty()) return false;
  const twofa::TwoFaClient client(service_addresses::twofa(), user.username);
  const auto healthy = client.check_health();
  if (!healthy.value_or(false)) {
    base::log::information(healthy ? "[Sync] 2FA-Server nicht bereit – Sync ohne 2FA"
                                   : "[Sync] 2FA-Server nicht erreichbar: " + healthy.error().text);
    return false;
  }
  const auto factor = client.is_2fa_required_and_ready();
  if (!factor) base::log::warning("[Sync] 2FA-Status-Prüfung fehlgeschlagen: " + factor.error().text);
  return factor && factor->first;
}

}  // namespace syncing::sync_settings
