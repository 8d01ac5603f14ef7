#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "base/record.h"
#include "base/result.h"
#include "db/config_db.h"

// The keys that messages between installations are encrypted with. Bytes travel in strings.
namespace syncing::crypto {

// Where the keys stand in the configuration.
namespace config {
inline constexpr char key[] = "sync_encryption_key";
inline constexpr char key_id[] = "sync_encryption_key_id";
inline constexpr char plain_history[] = "sync_key_history";
inline constexpr char sealed_history[] = "sync_key_history_enc";
inline constexpr char history_nonce[] = "sync_key_history_nonce";
inline constexpr char history_salt[] = "sync_key_history_salt";
}  // namespace config

// A retired key.
struct KeyRecord {
  std::string key_id;
  std::string key_b64;
  std::int64_t created_at = 0;  // when it was retired, in seconds since 1970

  bool operator==(const KeyRecord&) const = default;

  static constexpr const char* record_name = "KeyRecord";
  static constexpr auto fields() {
    using base::field;
    return std::tuple{field("key_id", &KeyRecord::key_id), field("key_b64", &KeyRecord::key_b64),
                      field("created_at", &KeyRecord::created_at)};
  }
};

using History = std::vector<KeyRecord>;  // oldest first

struct Encrypted {
  std::string ciphertext;  // ends with its tag
  std::string nonce_b64;
};

struct Decrypted {
  std::string plaintext;
  std::string key_id;
};

std::string new_key_id();

// AES-256-GCM under the current key; the retired ones still read what was written under them.
class SyncCrypto {
 public:
  static SyncCrypto from_key_id_and_key(std::string key_id, std::string key);

  const std::string& key_id() const { return key_id_; }
  std::string to_string() const;  // the current key in Base64
  const History& key_history() const { return history_; }
  void set_key_history(History history) { history_ = std::move(history); }

  base::Result<Encrypted> encrypt(std::string_view plaintext) const;
  static base::Result<std::string> decrypt_with_key(std::string_view key, std::string_view ciphertext,
                                                    std::string_view nonce_b64);
  base::Result<Decrypted> decrypt_all(std::string_view ciphertext, std::string_view nonce_b64) const;

  // Makes a new key; the record of the one it retired.
  KeyRecord rotate_key();

 private:
  SyncCrypto() = default;

  std::string key_id_;
  std::string key_;
  History history_;
};

// The history as it is stored where nobody has a token to encrypt it with.
base::Result<History> parse_history(std::string_view json);
std::string history_json(const History& history);

// The history under a key derived from a user's token; the plain one where no encrypted one is stored, if that can be
// read. Another token than the one it was saved with is an error.
base::Result<std::optional<History>> load_encrypted_history(const db::config_db::ConfigDb& store,
                                                            const std::string& token);
// Empties the plain history. These are four writes, which belong into the caller's transaction.
base::Result<> save_encrypted_history(db::config_db::ConfigDb& store, const History& history, const std::string& token);

}  // namespace syncing::crypto
