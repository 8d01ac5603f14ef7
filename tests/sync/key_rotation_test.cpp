#include "sync/key_rotation.h"

#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/json.h"
#include "support/data_folder.h"
#include "sync/crypto.h"

using namespace syncing::crypto;
using base::take;
using base::crypto::base64_decode;
using db::config_db::ConfigDb;
using db::config_db::text_of;

namespace {

struct KeyRotation : testing::Test {
  KeyRotation() {
    take(store.set(config::key, base::crypto::base64_encode(std::string(32, 'k'))));
    take(store.set(config::key_id, "first"));
  }

  // The id of the key that was retired.
  std::string rotate(const std::string& token) {
    const std::string retiring = text_of(config::key_id);
    take(syncing::key_rotation::rotate_encryption_key_local(data_dir::db_path(), token, "eva"));
    return retiring;
  }

  std::vector<std::string> ids_read_by(const std::string& token) {
    std::vector<std::string> ids;
    for (const KeyRecord& record : take(load_encrypted_history(store, token)).value_or(History()))
      ids.push_back(record.key_id);
    return ids;
  }

  std::string everything() {
    auto database = folder.database();
    return support::value(database, "SELECT group_concat(key || value) FROM (SELECT * FROM app_config ORDER BY key)");
  }

  support::DataFolder folder;
  ConfigDb store = take(ConfigDb::open());
};

}  // namespace

TEST(SyncCrypto, ReadsWhatARetiredKeyWrote) {
  auto keys = SyncCrypto::from_key_id_and_key("first", std::string(32, 'k'));
  auto [ciphertext, nonce] = take(keys.encrypt("Grüße"));
  EXPECT_NE(take(keys.encrypt("Grüße")).nonce_b64, nonce);
  keys.rotate_key();
  keys.rotate_key();
  History history = keys.key_history();
  history.insert(history.begin(), {"too short", "QUJD"});
  keys.set_key_history(history);
  const Decrypted read = take(keys.decrypt_all(ciphertext, nonce));
  EXPECT_EQ(read.plaintext + " " + read.key_id, "Grüße first");

  EXPECT_EQ(SyncCrypto::decrypt_with_key(std::string(32, 'k'), ciphertext, "QUJDQUJDQUI=").error().text,
            "Nonce muss 12 Bytes sein");
  ciphertext[0] ^= 1;
  EXPECT_TRUE(keys.decrypt_all(ciphertext, nonce).error().text.starts_with("Kein passender Schlüssel"));
  keys.set_key_history({{"damaged", "!"}});
  EXPECT_TRUE(keys.decrypt_all(ciphertext, nonce).error().text.starts_with("KeyRecord-Decode: "));
}

TEST_F(KeyRotation, LeavesTheNewKeyUnderTheOldOneForOtherDevices) {
  rotate("usr-a");
  const auto pending = take(base::json::parse(text_of("sync_pending_rotation")));
  EXPECT_EQ(pending, base::json::sorted(pending));
  EXPECT_EQ(pending["key_id"], "first");
  const auto payload = take(base::json::parse(take(SyncCrypto::decrypt_with_key(
      std::string(32, 'k'), take(base64_decode(base::json::text_of(pending, "encrypted_b64"))),
      base::json::text_of(pending, "nonce")))));
  EXPECT_EQ(payload["new_key_b64"], text_of(config::key));
  EXPECT_EQ(payload["new_key_id"], text_of(config::key_id));
  EXPECT_EQ(everything().find(base::crypto::base64_encode(std::string(32, 'k'))), std::string::npos);
}

TEST_F(KeyRotation, KeepsKeysThatWereRetiredWithoutAToken) {
  const std::vector<std::string> retired = {rotate("usr-a"), rotate(""), rotate("")};
  EXPECT_TRUE(syncing::key_rotation::describe_key().ends_with("(Historie: 2 Einträge)"));
  const std::string last = rotate("usr-a");
  EXPECT_EQ(ids_read_by("usr-a"), (std::vector{retired[0], retired[1], retired[2], last}));
  EXPECT_EQ(text_of(config::plain_history), "");
}

TEST_F(KeyRotation, LosesNoKeyBetweenTwoAdministrators) {
  const std::string first = rotate("usr-a"), second = rotate("usr-b"), third = rotate("usr-a");
  EXPECT_EQ(ids_read_by("usr-a"), std::vector{third});
  EXPECT_TRUE(load_encrypted_history(store, "usr-b").error().text.starts_with("Entschlüsselung: "));
  const auto bring_back = [&](const std::string& id) {
    for (const std::string key : {config::sealed_history, config::history_nonce, config::history_salt})
      take(store.set(key, text_of(key + "_" + id)));
  };
  bring_back(second);
  EXPECT_EQ(ids_read_by("usr-a"), std::vector{first});
  bring_back(third);
  EXPECT_EQ(ids_read_by("usr-b"), std::vector{second});
}

TEST_F(KeyRotation, ChangesNothingWhenItFails) {
  const auto why_not = [] {
    return syncing::key_rotation::rotate_encryption_key_local(data_dir::db_path(), "usr-a", "eva").error().text;
  };
  folder.database().exec(
      "CREATE TRIGGER full BEFORE INSERT ON app_config WHEN new.key = 'sync_pending_rotation' "
      "BEGIN SELECT RAISE(ABORT, 'voll'); END");
  const std::string before = everything();
  EXPECT_EQ(why_not(), "Pending-Rotation speichern: voll");
  EXPECT_EQ(everything(), before);
  take(store.set(config::key, ""));
  EXPECT_EQ(why_not(), "Ungültige Schlüssellänge (muss 32 Bytes sein)");
}
