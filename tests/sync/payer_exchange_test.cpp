#include "sync/payer_exchange.h"

#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/json.h"
#include "base/text.h"
#include "db/all_stores.h"
#include "db/payer_db.h"
#include "db/restore_lock.h"
#include "db/user_db.h"
#include "db/with_store.h"
#include "support/data_folder.h"
#include "support/rendezvous_server.h"
#include "sync/global_broadcast.h"

namespace broadcast = syncing::global_broadcast;
using base::take;
using db::config_db::ConfigDb;
using db::config_db::text_of;
using db::payer_db::PayerDb;
using models::payer::Payer;
using syncing::payer_exchange::explain;
using syncing::payer_exchange::import_global_payers;
using syncing::payer_exchange::publish;

namespace {

const std::string token = "usr-0123456789abcdef0123456789ABCDEF";

struct PayerExchange : testing::Test {
  PayerExchange() {
    setenv("SYNC_GLOBAL_SERVICE_TOKEN", token.c_str(), 1);
    setenv("SYNC_ACCOUNT_EMAIL", " a@example.org ", 1);
    take(db::open_all_stores());
  }

  void keep_encrypted(const std::string& text) {
    const auto sealed = take(broadcast::global_crypto().encrypt(text));
    server.keep(base::crypto::base64_encode(sealed.ciphertext) + "|" + sealed.nonce_b64);
  }

  support::DataFolder folder;
  support::RendezvousServer server{folder.path()};
};

std::string imported() {
  const auto outcome = import_global_payers();
  return outcome ? *outcome : explain(outcome.error()).message;
}

}  // namespace

TEST_F(PayerExchange, BringsThreeNewPayersToAnotherInstallationOnce) {
  for (const char* ik : {"101", "102", "103", "101"})
    take(publish({.name = "Kasse Süd", .ik_number = ik, .city = "Köln", .notes = "intern", .active = false}));

  const support::DataFolder other;
  EXPECT_EQ(imported(), "3 Kostenträger aus dem globalen Broadcast importiert.");
  EXPECT_TRUE(imported().starts_with("Keine neuen Kostenträger im globalen Broadcast gefunden."));
  auto database = other.database();
  EXPECT_EQ(support::value(database,
                           "SELECT group_concat(ik_number) FROM payers WHERE name = 'Kasse Süd' AND "
                           "city = 'Köln' AND NOT active AND notes IS NULL AND address IS NULL"),
            "101,102,103");
  EXPECT_EQ(text_of("global_processed_ids"), "m1,m2,m3,m4");
}

TEST_F(PayerExchange, TakesNoFormulaForTheNextSpreadsheet) {
  take(publish({.name = "\u00a0=+ @HYPERLINK(1)",
                .ik_number = "=7",
                .address = "\t-cmd|' /C calc'!A0",
                .city = "-5",
                .contact_phone = "+49 (0)30/12-3"}));
  const support::DataFolder other;
  EXPECT_EQ(imported(), "1 Kostenträger aus dem globalen Broadcast importiert.");
  take(db::with_store(&ConfigDb::set, "global_processed_ids", ""));
  EXPECT_EQ(imported(), "0 Kostenträger aus dem globalen Broadcast importiert.");
  auto database = other.database();
  EXPECT_EQ(support::value(
                database,
                "SELECT name || ';' || ik_number || ';' || address || ';' || city || ';' || contact_phone FROM payers"),
            "HYPERLINK(1);7;cmd|' /C calc'!A0;-5;+49 (0)30/12-3");
}

TEST_F(PayerExchange, SendsTheAgreedPayloadUnderTheKeyOfItsGroup) {
  take(db::with_store(&ConfigDb::set, "global_broadcast_context", "unter-uns"));
  take(publish({.name = "Träger", .ik_number = "1", .notes = "intern", .agreement_terms = "geheim"}));
  EXPECT_TRUE(server.lines().at(0).ends_with("|0|unter-uns|" + token + "|global|a@example.org"));
  const auto fields = base::text::split(server.lines().at(1), '|');
  const std::string text = take(base::crypto::aes_gcm_decrypt(base::crypto::sha256("unter-uns"),
                                                              take(base::crypto::base64_decode(fields.at(2))),
                                                              take(base::crypto::base64_decode(fields.at(1)))));
  EXPECT_EQ(
      text.substr(0, text.rfind(':')),
      R"({"payers":[{"id":0,"name":"Träger","ik_number":"1","art":"gesetzlich","address":null,"postal_code":null,)"
      R"("city":null,"contact_person":null,"contact_email":null,"contact_phone":null,"contract_number":null,)"
      R"("billing_address":null,"billing_postal_code":null,"billing_city":null,"active":true,)"
      R"("created_at":"1970-01-01 00:00:00","updated_at":"1970-01-01 00:00:00"}],"action":"incremental","timestamp")");
}

TEST_F(PayerExchange, TakesNothingFromAFaultyPayloadAndComesBackToWhatItCannotOpen) {
  const std::string sound = R"({"payers":[{"id":1,"name":"A","ik_number":"7","art":"privat","active":true,)"
                            R"("created_at":"","updated_at":"","notes":1}],"action":"full_sync","timestamp":-1})";
  for (const auto& [from, to] :
       {std::pair{"\"id\":1", "\"id\":1.0"}, {"\"A\"", "null"}, {"\"notes\"", "\"id\""}, {"full_sync", "FULL_SYNC"}})
    keep_encrypted(base::text::replace_all(sound, from, to));
  server.keep("QUJDQUJDQUJDQUJDQUJDQUJD|QUJDQUJDQUJDQUJD");
  server.keep("no Base64|x");
  EXPECT_TRUE(imported().starts_with("Keine Kostenträzer"));
  EXPECT_EQ(text_of("global_processed_ids"), "m1,m2,m3,m4");

  keep_encrypted(sound);
  take(db::with_store(&PayerDb::insert, Payer{.name = "Alt", .ik_number = "7", .active = false}));
  EXPECT_EQ(imported(), "0 Kostenträger aus dem globalen Broadcast importiert.");
}

TEST_F(PayerExchange, LosesNoPayerToAStoreThatFails) {
  for (const char* ik : {"1", "2"}) take(publish({.name = "Kasse", .ik_number = ik}));
  auto database = folder.database();
  database.exec("INSERT INTO payers (name, ik_number, created_at, updated_at) VALUES (x'00', '9', '', '')");
  const std::size_t lines = server.lines().size();
  EXPECT_EQ(imported(), "Import fehlgeschlagen");
  EXPECT_EQ(server.lines().size(), lines);

  database.exec(
      "DELETE FROM payers; CREATE TRIGGER full BEFORE INSERT ON payers WHEN new.ik_number = '2' "
      "BEGIN SELECT RAISE(ABORT, 'voll'); END");
  EXPECT_EQ(imported(), "Import fehlgeschlagen");
  database.exec("DROP TRIGGER full");
  auto restoring = take(db::restore_lock::keep_others_out());
  EXPECT_EQ(imported(), "Import fehlgeschlagen");
  restoring.reset();
  EXPECT_EQ(imported(), "1 Kostenträger aus dem globalen Broadcast importiert.");
  EXPECT_EQ(support::value(database, "SELECT group_concat(ik_number) FROM payers"), "1,2");
}

TEST_F(PayerExchange, StaysAtHomeWhenSwitchedOff) {
  for (const char* key : {"global_broadcast_enabled", "global_broadcast_payer_enabled"}) {
    take(db::with_store(&ConfigDb::set, key, "TRUE"));
    EXPECT_FALSE(publish({.name = "Kasse"}));
    EXPECT_EQ(imported(), "Import nicht möglich – Funktion deaktiviert");
    take(db::with_store(&ConfigDb::set, key, "1"));
  }
  EXPECT_TRUE(server.lines().empty());
  unsetenv("KX_RENDEZVOUS_SERVER");
  EXPECT_EQ(imported(), "Import nicht möglich – Sync-Server nicht erreichbar");
}

TEST_F(PayerExchange, FindsItsCredentialsInEnvironmentConfigurationOrAccount) {
  const auto found = [] {
    const auto credentials = broadcast::global_service_credentials();
    return credentials ? credentials->token.substr(0, 5) + " " + credentials->email : credentials.error().text;
  };
  setenv("SYNC_GLOBAL_SERVICE_TOKEN", "USR-0123456789abcdef0123456789abcdef", 1);
  EXPECT_TRUE(found().ends_with("erhalten: USR-01234567…)"));
  setenv("SYNC_GLOBAL_SERVICE_TOKEN", "", 1);
  unsetenv("SYNC_ACCOUNT_EMAIL");
  EXPECT_TRUE(found().starts_with("Global-Broadcast: kein gültiger Sync-Token"));
  auto users = take(db::user_db::UserDb::open());
  take(users.create_user("eva", "Eva", {}, {}, {}, true, "usr-" + std::string(32, 'e')));
  EXPECT_EQ(found(), "usr-e eva");
  take(users.create_user("admin", "Admin", {}, {}, {}, true, "usr-" + std::string(32, 'a')));
  EXPECT_EQ(found(), "usr-a admin");
  take(db::with_store(&ConfigDb::set, "global_broadcast_service_token", "pat-" + std::string(32, 'c')));
  take(db::with_store(&ConfigDb::set, "sync_account_email", "b@example.org"));
  EXPECT_EQ(found(), "pat-c b@example.org");
}
