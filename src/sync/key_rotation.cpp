#include "sync/key_rotation.h"

#include <algorithm>

#include "base/crypto.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "sync/crypto.h"
#include "sync/message.h"

namespace syncing::key_rotation {
namespace {

namespace config = crypto::config;
using base::Result;
using base::take;
using base::text::first;
using crypto::History;
using crypto::SyncCrypto;
using db::config_db::ConfigDb;

SyncCrypto current_key(const ConfigDb& store) {
  const std::string key_b64 = take(store.get(config::key), "Schlüssel lesen: ").value_or("");
  const auto id = take(store.get(config::key_id), "key_id lesen: ");
  std::string key = take(base::crypto::base64_decode(key_b64), "Base64-Decode: ");
  if (key.size() != base::crypto::aes_key_size) throw base::Failure({"Ungültige Schlüssellänge (muss 32 Bytes sein)"});
  return SyncCrypto::from_key_id_and_key(id ? *id : crypto::new_key_id(), std::move(key));
}

// All retired keys that can be read. What cannot, and is about to be overwritten, is set aside.
History gather_history(ConfigDb& store, const std::string& token, const std::string& retiring_id) {
  const auto set_aside = [&](const std::string& key) {
    if (const auto value = take(store.get(key)); value && !value->empty())
      take(store.set(key + "_" + retiring_id, *value), "Historie speichern: ");
  };
  History history;
  if (!token.empty()) {
    if (const auto stored = crypto::load_encrypted_history(store, token)) {
      history = stored->value_or(History());
    } else {
      base::log::warning("[Sync/UI] Historie-Entschlüsselung fehlgeschlagen: " + stored.error().text);
      for (const char* key : {config::sealed_history, config::history_nonce, config::history_salt}) set_aside(key);
    }
  }
  const auto plain = crypto::parse_history(take(store.get(config::plain_history)).value_or(""));
  if (!plain) set_aside(config::plain_history);
  for (const crypto::KeyRecord& record : plain.value_or(History()))
    if (std::ranges::find(history, record) == history.end()) history.push_back(record);
  return history;
}

void save_history(ConfigDb& store, const History& history, const std::string& token) {
  if (!token.empty()) return take(crypto::save_encrypted_history(store, history, token), "Enc-History speichern: ");
  take(store.set(config::plain_history, crypto::history_json(history)), "Historie speichern: ");
  base::log::warning("[Sync/UI] Key-Historie im Klartext (kein Sync-Token)");
}

// The new key under the old one, for devices that know only that.
std::string pending_rotation(const SyncCrypto& old, const SyncCrypto& fresh, const std::string& rotated_by) {
  const message::KeyRotationPayload payload{fresh.key_id(), fresh.to_string(), old.key_id(), rotated_by,
                                            base::dates::unix_now()};
  const crypto::Encrypted sealed =
      take(old.encrypt(base::json::compact(base::json::write(payload))), "Verschlüsseln: ");
  return base::json::compact({{"encrypted_b64", base::crypto::base64_encode(sealed.ciphertext)},
                              {"key_id", old.key_id()},
                              {"new_key_id", fresh.key_id()},
                              {"nonce", sealed.nonce_b64},
                              {"rotated_at", payload.rotated_at},
                              {"rotated_by", rotated_by}});
}

}  // namespace

Result<std::string> rotate_encryption_key_local(const std::filesystem::path& file, const std::string& token,
                                                const std::string& rotated_by) {
  return db::attempt([&] {
    ConfigDb store = take(ConfigDb::open(file), "ConfigDB öffnen: ");
    // From the first read on: two administrators at once would retire the same key, and one new key would be lost.
    db::Transaction wholly = store.transaction();
    const SyncCrypto old = current_key(store);
    SyncCrypto fresh = old;
    fresh.set_key_history(gather_history(store, token, old.key_id()));
    fresh.rotate_key();
    take(store.set(config::key_id, fresh.key_id()), "key_id speichern: ");
    take(store.set(config::key, fresh.to_string()), "Schlüssel speichern: ");
    save_history(store, fresh.key_history(), token);
    take(store.set("sync_pending_rotation", pending_rotation(old, fresh, rotated_by)), "Pending-Rotation speichern: ");
    wholly.commit();
    base::log::information(fmt::format("[Sync/UI] Lokale Schlüsselrotation durchgeführt: {} … → {} …",
                                       first(old.key_id(), 8), first(fresh.key_id(), 8)));
    return fresh.key_id();
  });
}

std::string describe_key() {
  const std::string id = db::config_db::text_of(config::key_id);
  if (id.empty()) return "Kein Schlüssel in der Config-Datenbank gefunden";
  const History plain = crypto::parse_history(db::config_db::text_of(config::plain_history)).value_or(History());
  return fmt::format("Aktuelle key_id: {} (Historie: {} Einträge)", first(id, 8), plain.size());
}

}  // namespace syncing::key_rotation
