#include "sync/global_broadcast.h"

#include <algorithm>
#include <set>

#include "base/crypto.h"
#include "base/environment.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "db/recent_ids.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "sync/hole_punch.h"
#include "sync/sync_settings.h"

namespace syncing::global_broadcast {
namespace {

using base::fail;
using base::Result;
using base::take;
using base::text::trim;
using db::config_db::ConfigDb;
using db::config_db::text_of;
using hole_punch::RendezvousClient;
using message::PayerSyncPayload;
using models::user::User;

constexpr char master_switch[] = "global_broadcast_enabled";
constexpr char switched_off[] = "Globaler Kostenträger-Broadcast ist deaktiviert";

std::string switch_of(BroadcastSection section) {
  return fmt::format("global_broadcast_{}_enabled", base::enums::row_of(section).code);
}

bool is_on(const std::string& key) { return db::with_store(&ConfigDb::get_bool, key).value_or(false); }

Result<> set_switch(const std::string& key, bool on, const std::string& name) {
  return db::with_store(&ConfigDb::set_bool, key, on).map([&] {
    base::log::information(fmt::format("[GlobalBroadcast] {}: {}", name, on ? "ON" : "OFF"));
  });
}

// Names the group and makes its key: installations that store another text here share only among themselves.
std::string group() {
  const std::string stored = text_of("global_broadcast_context");
  return stored.empty() ? "kestrowandelin-global-broadcast-key-v1" : stored;
}

db::recent_ids::RecentIds taken_messages() { return {"global_processed_ids", 500}; }

bool has_token_form(const std::string& token) {
  return token.size() == 36 && (token.starts_with("usr-") || token.starts_with("pat-")) &&
         token.find_first_not_of("0123456789abcdefABCDEF", 4) == std::string::npos;
}

// The active account with a token that speaks for the installation: "admin", else the oldest.
std::optional<User> app_account() {
  auto users = db::with_store(&db::user_db::UserDb::get_all_users).value_or(std::vector<User>());
  std::erase_if(users, [](const User& user) { return !user.is_active || user.sync_token.value_or("").empty(); });
  if (users.empty()) return std::nullopt;
  return std::ranges::min(users, {}, [](const User& user) { return std::pair(user.username != "admin", user.id); });
}

RendezvousClient connected_client() {
  const Credentials credentials = take(global_service_credentials());
  RendezvousClient client("gbl-" + base::crypto::random_hex(8), group(), credentials.token);
  client.email = credentials.email;
  take(client.connect(), "Global: Server-Verbindung: ");
  return client;
}

// Nothing for a message that is not under our key, or is no text.
std::optional<std::string> text_in(const hole_punch::GroupMessage& message, const crypto::SyncCrypto& key) {
  auto opened = base::crypto::base64_decode(message.ciphertext_b64).and_then([&](const std::string& ciphertext) {
    return key.decrypt_all(ciphertext, message.nonce_b64);
  });
  if (!opened || base::text::valid(opened->plaintext) != opened->plaintext) return std::nullopt;
  return std::move(opened->plaintext);
}

}  // namespace

bool is_global_broadcast_enabled() { return is_on(master_switch); }
bool is_section_enabled(BroadcastSection section) { return is_on(master_switch) && is_on(switch_of(section)); }

Result<> set_global_broadcast_enabled(bool on) { return set_switch(master_switch, on, "Master switch"); }

Result<> set_section_enabled(BroadcastSection section, bool on) {
  return set_switch(switch_of(section), on, fmt::format("Section '{}'", base::enums::row_of(section).label));
}

crypto::SyncCrypto global_crypto() {
  const std::string context = group();
  return crypto::SyncCrypto::from_key_id_and_key("gbl-" + base::crypto::sha256_hex(context).substr(0, 8),
                                                 base::crypto::sha256(context));
}

Result<Credentials> global_service_credentials() {
  const auto named = [](const char* variable, const char* key) {
    return base::environment::value(variable, text_of(key));
  };
  std::string token = named("SYNC_GLOBAL_SERVICE_TOKEN", "global_broadcast_service_token");
  std::string email = named("SYNC_ACCOUNT_EMAIL", sync_settings::account_email_key);
  if (const auto account = token.empty() || email.empty() ? app_account() : std::nullopt) {
    if (token.empty() && has_token_form(*account->sync_token)) token = *account->sync_token;
    if (trim(email).empty()) email = account->username;
  }
  if (token.empty())
    return fail("Global-Broadcast: kein gültiger Sync-Token verfügbar (erwartet usr-|pat- + 32 Hex-Zeichen)");
  if (!has_token_form(token))
    return fail(
        fmt::format("Global-Broadcast: Sync-Token ungültig (erwartet usr-|pat- + 32 Hex-Zeichen, erhalten: {}…)",
                    base::text::first(token, 12)));
  if (trim(email).empty())
    return fail(
        "Global-Broadcast: keine Kunden-E-Mail gesetzt (P2P-Sync-Einstellungen → 'Registrierte Kunden-E-Mail')");
  return Credentials{token, std::string(trim(email))};
}

Result<std::size_t> publish_payer_global(const std::vector<message::PayerData>& payers) {
  if (!is_section_enabled(BroadcastSection::Payer)) return fail(switched_off);
  if (payers.empty()) return fail("Keine Kostenträger zum Veröffentlichen");
  return db::attempt([&] {
    const PayerSyncPayload payload{payers, message::PinnwandSyncAction::Incremental, base::dates::unix_now()};
    const crypto::Encrypted sealed =
        take(global_crypto().encrypt(base::json::compact(base::json::write(payload))), "Verschlüsseln: ");
    const std::string id =
        take(connected_client().offline_store_group(base::crypto::base64_encode(sealed.ciphertext), sealed.nonce_b64),
             "Global: Senden fehlgeschlagen: ");
    base::log::information(fmt::format("[GlobalBroadcast] Nachricht veröffentlicht (msg_id: {})", id));
    base::log::information(fmt::format("[GlobalBroadcast/Payer] {} Kostenträger global veröffentlicht", payers.size()));
    return payers.size();
  });
}

Result<Fetched> fetch_global_payers() {
  if (!is_section_enabled(BroadcastSection::Payer)) return fail(switched_off);
  return db::attempt([] {
    const auto messages = take(connected_client().offline_fetch(), "Global: Abruf: ");
    const crypto::SyncCrypto key = global_crypto();
    auto taken = taken_messages();
    Fetched fetched;
    std::set<std::string> ik_numbers;
    for (const hole_punch::GroupMessage& message : messages) {
      const auto text = taken.contains(message.id) ? std::nullopt : text_in(message, key);
      if (!text) continue;
      // Also when it is no payload: it will never be one.
      taken.add(message.id);
      fetched.message_ids.push_back(message.id);
      auto payload = base::json::parse_as<PayerSyncPayload>(*text);
      if (!payload) continue;
      const std::size_t before = fetched.payers.size();
      for (message::PayerData& payer : payload->payers)
        if (ik_numbers.insert(payer.ik_number).second) fetched.payers.push_back(std::move(payer));
      base::log::information(fmt::format("[GlobalBroadcast/Payer] {} Kostenträger aus globaler Nachricht {} empfangen",
                                         fetched.payers.size() - before, message.id));
    }
    return fetched;
  });
}

Result<> mark_global_processed(const std::vector<std::string>& message_ids) {
  auto taken = taken_messages();
  for (const std::string& id : message_ids) taken.add(id);
  return taken.store();
}

}  // namespace syncing::global_broadcast
