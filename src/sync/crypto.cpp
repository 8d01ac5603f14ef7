#include "sync/crypto.h"

#include <argon2.h>
#include <glib.h>

#include <memory>

#include "base/crypto.h"
#include "base/dates.h"
#include "base/json.h"
#include "base/text.h"

namespace syncing::crypto {
namespace {

using base::fail;
using base::Result;
using base::take;
using base::crypto::aes_key_size;
using base::crypto::base64_decode;
using base::crypto::base64_encode;
using base::crypto::gcm_nonce_size;
using base::crypto::random_bytes;

Result<std::string> derive_key(const std::string& token, const std::string& salt) {
  constexpr std::uint32_t passes = 2, kibibytes = 19456, lanes = 1;
  std::string key(aes_key_size, '\0');
  const int outcome = argon2id_hash_raw(passes, kibibytes, lanes, token.data(), token.size(), salt.data(), salt.size(),
                                        key.data(), key.size());
  if (outcome != ARGON2_OK)
    return fail(fmt::format("Argon2id Key-Derivation fehlgeschlagen: {}", argon2_error_message(outcome)));
  return key;
}

}  // namespace

std::string new_key_id() { return std::unique_ptr<char, void (*)(void*)>(g_uuid_string_random(), g_free).get(); }

SyncCrypto SyncCrypto::from_key_id_and_key(std::string key_id, std::string key) {
  SyncCrypto crypto;
  crypto.key_id_ = std::move(key_id);
  crypto.key_ = std::move(key);
  return crypto;
}

std::string SyncCrypto::to_string() const { return base64_encode(key_); }

Result<Encrypted> SyncCrypto::encrypt(std::string_view plaintext) const {
  const std::string nonce = random_bytes(gcm_nonce_size);
  auto ciphertext = base::crypto::aes_gcm_encrypt(key_, nonce, plaintext);
  if (!ciphertext) return fail("Verschlüsselung: " + ciphertext.error().text);
  return Encrypted{std::move(*ciphertext), base64_encode(nonce)};
}

Result<std::string> SyncCrypto::decrypt_with_key(std::string_view key, std::string_view ciphertext,
                                                 std::string_view nonce_b64) {
  const auto nonce = base64_decode(nonce_b64);
  if (!nonce) return fail("Nonce-Decode: " + nonce.error().text);
  if (nonce->size() != gcm_nonce_size) return fail("Nonce muss 12 Bytes sein");
  return base::prefixed("Entschlüsselung: ", base::crypto::aes_gcm_decrypt(key, *nonce, ciphertext));
}

Result<Decrypted> SyncCrypto::decrypt_all(std::string_view ciphertext, std::string_view nonce_b64) const {
  if (auto plaintext = decrypt_with_key(key_, ciphertext, nonce_b64)) return Decrypted{std::move(*plaintext), key_id_};
  for (const KeyRecord& record : history_) {
    const auto key = base64_decode(record.key_b64);
    if (!key) return fail("KeyRecord-Decode: " + key.error().text);
    if (auto plaintext = decrypt_with_key(*key, ciphertext, nonce_b64))
      return Decrypted{std::move(*plaintext), record.key_id};
  }
  return fail(
      "Kein passender Schlüssel in aktueller Schlüssel oder Historie gefunden – Nachricht kann nicht entschlüsselt "
      "werden");
}

KeyRecord SyncCrypto::rotate_key() {
  history_.push_back({key_id_, to_string(), base::dates::unix_now()});
  key_ = random_bytes(aes_key_size);
  key_id_ = new_key_id();
  return history_.back();
}

Result<History> parse_history(std::string_view json) { return base::json::parse_as<History>(json); }

std::string history_json(const History& history) { return base::json::compact(base::json::write(history)); }

Result<std::optional<History>> load_encrypted_history(const db::config_db::ConfigDb& store, const std::string& token) {
  return db::attempt([&]() -> std::optional<History> {
    const auto sealed = take(store.get(config::sealed_history));
    const auto nonce = take(store.get(config::history_nonce));
    const auto salt = take(store.get(config::history_salt));
    if (!sealed || !nonce || !salt) {
      auto plain = parse_history(take(store.get(config::plain_history)).value_or(""));
      return plain ? std::optional(std::move(*plain)) : std::nullopt;
    }
    const std::string key = take(derive_key(token, take(base64_decode(*salt), "Salt-Decode: ")));
    const std::string ciphertext = take(base64_decode(*sealed), "Base64-Decode: ");
    const std::string json = take(SyncCrypto::decrypt_with_key(key, ciphertext, *nonce));
    if (base::text::valid(json) != json) throw base::Failure({"UTF-8-Decode: ungültige Bytefolge"});
    return take(parse_history(json), "Historie-JSON-Parse: ");
  });
}

Result<> save_encrypted_history(db::config_db::ConfigDb& store, const History& history, const std::string& token) {
  return db::attempt([&] {
    const std::string salt = random_bytes(16);
    const Encrypted sealed =
        take(SyncCrypto::from_key_id_and_key("", take(derive_key(token, salt))).encrypt(history_json(history)));
    take(store.set(config::sealed_history, base64_encode(sealed.ciphertext)), "Enc-History speichern: ");
    take(store.set(config::history_nonce, sealed.nonce_b64), "Nonce speichern: ");
    take(store.set(config::history_salt, base64_encode(salt)), "Salt speichern: ");
    take(store.set(config::plain_history, ""), "Historie speichern: ");
  });
}

}  // namespace syncing::crypto
